import { runLocal } from '../project/local-build.ts'
import { DeployMainSession } from '../remote/main-session.ts'
import type { DeploySsh } from '../remote/ssh.ts'
import { runScp } from '../remote/transfer.ts'
import type { OpenTransport } from '../remote/transport.ts'
import { verifyDirUpload } from '../remote/upload-check.ts'

/** `environment`: of this application, for builds. */
export function transportOver(ssh: DeploySsh, environment: NodeJS.ProcessEnv): OpenTransport {
  return (run, server) => {
    const logins = ssh.loginsOf(run, server)
    return {
      openMainSession: () => new DeployMainSession(logins, run),
      sshOnce: (command, options) => logins.sshOnce(command, options),
      tidyUp: (command) => logins.tidyUp(command),
      runScp: (copy, onLine) => runScp(logins, copy, onLine),
      verifyDirUpload: (...folders) => verifyDirUpload(logins, ...folders),
      runLocal: (folder, command, onLine) => runLocal(run, { folder, command, environment, onLine }),
    }
  }
}
