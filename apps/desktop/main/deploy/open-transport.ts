import { runLocal } from './deploy-local-build.ts'
import { DeployMainSession } from './deploy-main-session.ts'
import type { DeploySsh } from './deploy-ssh.ts'
import { runScp } from './deploy-transfer.ts'
import type { DeployTransport } from './transport.ts'
import { verifyDirUpload } from './upload-check.ts'

/** `environment`: of this application, for builds. */
export function openTransport(ssh: DeploySsh, environment: NodeJS.ProcessEnv): DeployTransport {
  return {
    openMainSession: (run, server) => new DeployMainSession(ssh, run, server),
    sshOnce: (run, server, command, options) => ssh.sshOnce(run, server, command, options),
    runScp: (run, server, copy, onLine) => runScp(ssh, run, server, copy, onLine),
    verifyDirUpload: (run, server, localFolder, remoteFolder) =>
      verifyDirUpload(ssh, run, server, localFolder, remoteFolder),
    runLocal: (run, folder, command, onLine) => runLocal(run, { folder, command, environment, onLine }),
  }
}
