import { expect, test } from 'vitest'
import { loginFailure, mayWantPassword } from './login-failure.ts'

const asks = (output: string) => ({ state: 'asks', question: 'password', output }) as const
const gone = (output: string) => ({ state: 'gone', output }) as const

test.each([
  [
    'the same question again',
    asks("me@h's password: \nPermission denied, please try again.\nme@h's password: "),
    '密码可能不对',
    true,
  ],
  [
    'no second try',
    gone('Received disconnect from 10.0.0.9 port 22:2: Too many authentication failures'),
    '密码可能不对',
    true,
  ],
  ['a refusal', gone('me@h: Permission denied (publickey,password).'), '账号或密码不对', true],
  ['a server that takes keys only', gone('me@h: Permission denied (publickey).'), '只接受密钥登录', false],
  ['a login too many', gone("Too many logins for 'me'.\nConnection to h closed."), '同时登录的次数', false],
  [
    'an account without a shell',
    gone('This account is currently not available.'),
    '登录没有完成，服务器最后输出',
    false,
  ],
  ['a server that is away', gone('ssh: connect to host h port 22: Connection refused'), '等半分钟再试', false],
])('%s', (_what, end, text, mayHelp) => {
  expect(loginFailure(end, { host: 'h', hasPassword: true, isKey: false, exitCode: 255 })).toContain(text)
  expect(mayWantPassword(end)).toBe(mayHelp)
})

const password = "me@h's password: "

test.each([
  [
    'is not there',
    asks(`Warning: Identity file /k not accessible: No such file or directory.\n${password}`),
    '打不开私钥文件 /k',
  ],
  ['may be read by others', asks(`Load key "/k": bad permissions\n${password}`), 'chmod 600'],
  ['is the public one', asks(`Load key "/k.pub": bad permissions\n${password}`), '/k.pub 不是 ssh 能用的私钥'],
  ["is PuTTY's", asks(`Load key "/k.ppk": error in libcrypto\n${password}`), '/k.ppk 不是 ssh 能用的私钥'],
  ['is unknown to the server', asks(password), '服务器不认这把私钥'],
  [
    'is refused, with a passphrase',
    gone("Enter passphrase for key '/k': \nme@h: Permission denied (publickey)."),
    '服务器不认这把私钥',
  ],
  ['wants a passphrase', asks("Enter passphrase for key '/k': "), '补存密码或密钥口令'],
])('a key that %s', (_what, end, text) => {
  expect(loginFailure(end, { host: 'h', hasPassword: false, isKey: true })).toContain(text)
})
