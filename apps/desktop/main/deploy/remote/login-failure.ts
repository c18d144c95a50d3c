import type { CommandEnd } from './remote-shell.ts'
import { passwordQuestionsIn } from './remote-shell-text.ts'

const PASSPHRASE = /passphrase[^\n]{0,80}:/i
const PRIVATE_ADDRESS = /^(?:10\.|172\.(?:1[6-9]|2\d|3[01])\.|192\.168\.)/
const QUOTED_LENGTH = 120

const WRONG_PASSWORD = '密码可能不对（服务器再次要求输密码）'
const WRONG_PASSWORD_AT_ONCE = '密码可能不对（服务器不让再试）'
const NO_CREDENTIALS =
  '服务器要求输入密码/密钥口令，这里没有可自动填的凭据——到「服务器管理」编辑该服务器，补存密码或密钥口令后再试'
const WRONG_PASSPHRASE = '密钥口令不对——到「服务器管理」重新输入后再试'

const TOO_MANY = /Too many authentication failures/

/** Another password may help: the server asks again, or would have let somebody in with one. */
export function mayWantPassword({ state, output, ...end }: CommandEnd): boolean {
  if (state === 'gone') return TOO_MANY.test(output) || /Permission denied \([^)]*(?:password|keyboard)/.test(output)
  return 'question' in end && end.question === 'password'
}

/** Whoever refuses a login says so. */
export const isLineAway = ({ state, output }: CommandEnd) =>
  (state === 'gone' || state === 'late') && !/denied|Too many|not available|Host key/i.test(output)

export const asksForPassphrase = (output: string) => PASSPHRASE.test(output)

interface TriedLogin {
  readonly host: string
  /** Of a key: its passphrase. */
  readonly hasPassword: boolean
  readonly isKey: boolean
  /** The client has ended by itself. */
  readonly exitCode?: number | undefined
}

/** Why a login has failed, and what to do about it. */
export function loginFailure(end: CommandEnd, { host, hasPassword, isKey, exitCode }: TriedLogin): string {
  const { output } = end
  if (exitCode === 127 && /not found/.test(output)) return '无法创建 SSH 会话（未找到 ssh 客户端？）'
  if (isKey && isKeyRefused(end)) return keyFailure(output)
  if (end.state === 'asks' && end.question === 'password') {
    if (hasPassword && asksForPassphrase(output)) return WRONG_PASSPHRASE
    return hasPassword ? `${WRONG_PASSWORD}——到「服务器管理」重新输入密码后再试` : NO_CREDENTIALS
  }
  if (end.state === 'asks' && end.question === 'more input') {
    return '登录成功，但服务器的 shell 不是 bash、zsh、sh 一类——请给这个账号换一个 shell，或换一个账号'
  }
  const reason = reasonIn(output, host, hasPassword)
  return end.state === 'gone' ? `SSH 会话已退出：${reason}（exit ${exitCode ?? '?'}）` : reason
}

/** The client then goes on to a password, which nobody wants here, or gives up. */
function isKeyRefused({ state, output, ...end }: CommandEnd): boolean {
  if (state === 'gone') return /Permission denied \(/.test(output)
  return 'question' in end && end.question === 'password' && !asksForPassphrase(output)
}

function keyFailure(output: string): string {
  const [, missing] = /Identity file (.+) not accessible/.exec(output) ?? []
  if (missing) return `打不开私钥文件 ${missing}——检查「私钥路径」有没有写对`
  const [, path, reason] = /Load key "(.+)": ([^\r\n]+)/.exec(output) ?? []
  // others may read a public key, and it is none to log in with
  if (reason === 'bad permissions' && !path?.endsWith('.pub')) {
    const how = process.platform === 'win32' ? '在「属性 › 安全 › 高级」里禁用继承，只留自己' : 'chmod 600'
    return `私钥文件 ${path} 别人也能读，ssh 不肯用它——改成只有自己能读（${how}）后再试`
  }
  if (path) return `${path} 不是 ssh 能用的私钥（要 OpenSSH 格式的私钥，不是 .pub 或 .ppk）——检查「私钥路径」`
  return '服务器不认这把私钥——检查账号，以及公钥有没有加到服务器的 ~/.ssh/authorized_keys'
}

function reasonIn(output: string, host: string, hasPassword: boolean): string {
  const says = (pattern: RegExp) => pattern.test(output)
  if (says(/Could not resolve hostname/i)) return '主机名解析失败——检查服务器地址有没有写对'
  if (says(/Connection refused/i)) {
    return '连接被拒绝——端口不通或 SSH 服务没开；刚才还连得上的话，可能是防火墙在限制登录次数，等半分钟再试'
  }
  if (says(/Connection timed out|connect(?:ed)? to host.*timeout/i)) {
    return PRIVATE_ADDRESS.test(host)
      ? `连接超时——${host} 是内网地址，本机直连不通；请到「服务器管理」把地址改成公网 IP（内网 IP 只在云内网络可用）`
      : `连接超时——本机连不上 ${host || '该服务器'}，检查 IP 与网络/防火墙`
  }
  if (says(/REMOTE HOST IDENTIFICATION HAS CHANGED|Host key verification failed/)) {
    return '服务器的主机密钥和上次不一样——确认服务器重装过或换过之后，用 ssh-keygen -R 删掉旧记录再试'
  }
  if (says(/Too many logins/i)) {
    return '这个账号同时登录的次数到了服务器的上限（maxlogins）——先退出别处的登录再试；发布自己要同时登录两次，上限是 1 就请管理员放宽'
  }
  if (says(TOO_MANY)) return `${WRONG_PASSWORD_AT_ONCE}——到「服务器管理」重新输入密码后再试`
  if (hasPassword && says(/Permission denied \(publickey\)/i)) {
    return '这台服务器不接受密码，只接受密钥登录——到「服务器管理」把登录方式改成密钥'
  }
  if (says(/Permission denied/i)) {
    return hasPassword ? '账号或密码不对（服务器拒绝登录）' : '服务器拒绝登录——没有可用的登录凭据'
  }
  if (says(/No such host|Network is unreachable/)) return '网络不可达——检查 IP 与网络'
  if (says(PASSPHRASE)) {
    return '服务器要的是密钥口令（passphrase）而不是账号密码——本机 ~/.ssh 里的私钥被服务器认可，ssh 抢先去用它了。请在「服务器管理」确认用密码登录（本版本已改为密码优先），或给该私钥去掉口令'
  }
  if (passwordQuestionsIn(output) > 1) return WRONG_PASSWORD
  if (output.trim() === '') return '服务器完全没有响应——检查 IP/端口/网络（连 SSH 握手都没有）'
  // the login itself had worked when our own first line is what came last
  if (says(/Connection (?:closed|reset)|closed by remote host|pl_hook/i)) {
    return '登录还没完成，连接就断了——网络不稳，或服务器断开了连接，请重试'
  }
  return `登录没有完成，服务器最后输出：${output.trim().slice(-QUOTED_LENGTH)}`
}
