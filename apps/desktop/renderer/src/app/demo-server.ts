/*
 * Plays the remote side of the deployment editor: a shell, a folder tree, and fixed proposals for
 * building and restarting. `shellSpawn` records which sessions it speaks for, and `shellStdin`
 * prints only for those. Output goes through `print`, apart from the returned answers.
 */
import type { ValueOf } from '@kelvaron/shared'
import type { DemoAnswers } from './demo-answers.ts'

const PROMPT = '\x1b[32mdeploy@order-01\x1b[0m:~$ '

/**
 * A path without an entry has no folders, and its listing shows just the file added below.
 */
const FOLDERS: Readonly<Record<string, readonly string[]>> = {
  '/': ['data', 'home', 'srv'],
  '/data': ['backup'],
  '/data/backup': ['admin-web', 'order', 'settlement-platform-history-migration-2024-2026', 'site-v3'],
  '/srv': ['order'],
  '/srv/order': ['app', 'conf', 'logs'],
}

/** A server and a project folder for the editor of deployments, and a shell that repeats what it is told. */
export function demoServer(print: (output: ValueOf<'onShellStdout'>) => void): DemoAnswers {
  const shells = new Set<string>()
  return {
    shellSpawn: (cwd, options) => {
      const sessionId = `new-${Date.now()}`
      // Only hidden SSH sessions are played. The id is recorded before the prompt's delay, so
      // input sent within those 600 ms is already echoed.
      if (options?.kind === 'ssh' && options.hidden) {
        shells.add(sessionId)
        setTimeout(() => print({ sessionId, data: PROMPT }), 600)
      }
      return { sessionId, cwd }
    },
    shellStdin: (sessionId, data) => {
      // Echoes the input and puts a new prompt after each return: `ls\r` shows `ls`, a line break
      // and the prompt. Input to other sessions is accepted without output.
      if (shells.has(sessionId)) print({ sessionId, data: data.replaceAll('\r', `\r\n${PROMPT}`) })
      return { ok: true }
    },
    deploySshListDir: ({ server, path = '/srv/order' }) => {
      // The same host carries a failed login test in the sample servers, so both screens agree.
      if (server.host === 'stage-02') return { ok: false, error: '账号或密码不对（服务器拒绝登录）' }
      const folders = FOLDERS[path] ?? []
      const entries = [...folders.map((name) => ({ name, dir: true })), { name: 'README.txt', dir: false }]
      return { ok: true, path, home: '/home/deploy', entries }
    },
    deploySshMkdir: () => ({ ok: false, error: '权限不足：当前账号不能在这里新建文件夹' }),
    pickDirectory: () => ({ path: 'D:\\work\\site-v3' }),
    deployProjectProfile: () => ({
      kind: 'frontend',
      label: '前端（Vite）',
      buildCmd: 'npm run build',
      buildCmdOptions: [{ cmd: 'npm run build', note: '依据 package.json 的 scripts.build' }],
      scriptOptions: [{ cmd: 'build.bat --profile production', note: '项目里的构建脚本' }],
      artifactKind: 'dir',
      artifactPath: 'dist',
      artifactHint: 'dist/ 目录',
      evidence: ['package.json'],
    }),
    deployReviewPlan: () => ({
      items: [
        {
          ok: false,
          text: '重启脚本会读取 conf/ 下的配置，但备份卡片把整个目录移走了，新版本里没有这个目录',
          suggestion: '上传后从备份里取回 conf 目录',
          commands: ['cp -af /data/backup/order/latest/conf /srv/order/app/'],
        },
      ],
    }),
    deploySuggestRestart: () => ({ ok: true, commands: ['sh restart.sh'], reason: '目录里有 restart.sh' }),
  }
}
