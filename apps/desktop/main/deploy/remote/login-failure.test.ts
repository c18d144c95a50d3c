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
  ['a server that is away', gone('ssh: connect to host h port 22: Connection refused'), '连接被拒绝', false],
])('%s', (_what, end, text, mayHelp) => {
  expect(loginFailure(end, { host: 'h', hasPassword: true, exitCode: 255 })).toContain(text)
  expect(mayWantPassword(end)).toBe(mayHelp)
})
