import { execFile } from 'node:child_process'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { entriesOf, exists, realPath } from '../kit/folder-look.ts'
import { withOwnHandles } from '../kit/own-handles.ts'

/** A network folder may give no answer at all. */
const PATIENCE_MS = 5_000

/** Many people keep their settings in a git repository, often behind links. Empty where no commit would take the key along. */
export async function repositoryText(keyFile: string, homeFolder: string): Promise<string> {
  const [file, home] = [realPath(keyFile), realPath(homeFolder)]
  if (!(await wouldBeCommitted(file, home))) return ''
  return `；密钥写进了 git 仓库里的 ${file.replace(home, '~')}，提交前请先恢复官方配置`
}

/** Of a repository that has the whole home folder for its work tree, only what it knows already: nobody adds all there. */
async function wouldBeCommitted(file: string, home: string): Promise<boolean> {
  // a bare one may have any name
  const ofHome = entriesOf(home).filter(({ name }) => exists(join(home, name, 'HEAD')))
  const questions = ofHome.map(({ name }) => [`--git-dir=${join(home, name)}`, `--work-tree=${home}`, 'ls-files'])
  if (isInWorkTree(dirname(file), home)) questions.push(['ls-files', '--cached', '--others', '--exclude-standard'])
  const answers = await Promise.all(questions.map((question) => askGit(file, question)))
  return answers.some((answer) => answer !== '')
}

/** A Mac without git offers to install it when it is asked, so it is asked only where there is something to know. */
function isInWorkTree(folder: string, home: string): boolean {
  if (folder === home || folder === dirname(folder)) return false
  return exists(join(folder, '.git')) || isInWorkTree(dirname(folder), home)
}

/** Empty for a file that is ignored, and where there is no git. */
async function askGit(file: string, question: readonly string[]): Promise<string> {
  // else git would start a program that the repository names
  const args = ['-c', 'core.fsmonitor=false', ...question, '--', basename(file)]
  const options = { cwd: dirname(file), timeout: PATIENCE_MS, windowsHide: true }
  try {
    return (await promisify(execFile)(...withOwnHandles('git', args), options)).stdout
  } catch {
    return ''
  }
}
