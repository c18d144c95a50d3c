import { runLocal } from '../project/local-build.ts'
import { DeployMainSession } from '../remote/main-session.ts'
import type { DeploySsh } from '../remote/ssh.ts'
import { runScp } from '../remote/transfer.ts'
import type { DeployTransport } from '../remote/transport.ts'
import { verifyDirUpload } from '../remote/upload-check.ts'

/** `environment`: of this application, for builds. */
export function openTransport(ssh: DeploySsh, environment: NodeJS.ProcessEnv): DeployTransport {
  return {
    openMainSession: (run, server) => new DeployMainSession(ssh, run, server),
    sshOnce: (run, server, command, options) => ssh.sshOnce(run, server, command, options),
    tidyUp: (run, server, command) => ssh.tidyUp(run, server, command),
    runScp: (run, server, copy, onLine) => runScp(ssh, run, server, copy, onLine),
    verifyDirUpload: (run, server, ...folders) => verifyDirUpload(ssh, run, server, ...folders),
    runLocal: (run, folder, command, onLine) => runLocal(run, { folder, command, environment, onLine }),
  }
}
