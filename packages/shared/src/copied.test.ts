import { expect, test } from 'vitest'
import { copiedAddress, copiedKey, copiedLogin, copiedPath } from './copied.ts'

test.each([
  [' /srv/app\u200b ', '/srv/app'],
  ['"D:\\my code"', 'D:\\my code'],
  ['\u202aC:\\Users\\lin\\.ssh\\id_rsa', 'C:\\Users\\lin\\.ssh\\id_rsa'],
  ["'~/my code'", '~/my code'],
  ["/srv/lin's", "/srv/lin's"],
  ['"', '"'],
])('the path %j is %j', (text, path) => expect(copiedPath(text)).toBe(path))

test.each([
  [' https://api.test/v1/ ', 'https://api.test/v1/'],
  ['\u200bhttps://api.test/v1\u200b', 'https://api.test/v1'],
  ['export ANTHROPIC_BASE_URL="https://api.test/anthropic"', 'https://api.test/anthropic'],
  ['"base_url": "https://api.test/v1",', 'https://api.test/v1'],
  ['接口地址：https://api.test/v1。', 'https://api.test/v1'],
  ['https://api.test/v1,', 'https://api.test/v1'],
  ['http://ann:pass@10.0.0.8:3000/a,b', 'http://ann:pass@10.0.0.8:3000/a,b'],
  ['api.test/v1', 'api.test/v1'],
  ['https://', 'https://'],
])('the address in %j is %j', (text, address) => expect(copiedAddress(text)).toBe(address))

test.each([
  ' sk-a.b/c+d== \n',
  '\u200bsk-a.b/c+d==\ufeff',
  '"sk-a.b/c+d==",',
  '“sk-a.b/c+d==”',
  'Bearer sk-a.b/c+d==',
  'Authorization: Bearer sk-a.b/c+d==',
  'x-api-key: sk-a.b/c+d==',
  'export ANTHROPIC_API_KEY=sk-a.b/c+d==',
  'setx ANTHROPIC_API_KEY "sk-a.b/c+d=="',
  '"ANTHROPIC_AUTH_TOKEN": "sk-a.b/c+d==",',
  "api_key='sk-a.b/c+d=='",
])('the key in %j', (text) => expect(copiedKey(text)).toBe('sk-a.b/c+d=='))

test.each(['user:KEY=1', 'two words', 'sk-…', 'Bearer', ''])('%j may be a key as it is', (text) => {
  expect(copiedKey(text)).toBe(text)
})

test.each([
  [' dev.test ', { host: 'dev.test' }],
  ['root@10.0.0.8', { host: '10.0.0.8', user: 'root' }],
  ['10.0.0.8:2222', { host: '10.0.0.8', port: 2222 }],
  ['ssh -p 2222 root@dev.test', { host: 'dev.test', user: 'root', port: 2222 }],
  ['ssh root@dev.test -p 2222', { host: 'dev.test', user: 'root', port: 2222 }],
  ['ssh -i "my key.pem" ubuntu@dev.test', { host: 'dev.test', user: 'ubuntu', keyPath: 'my key.pem' }],
  ['ssh://root@dev.test:2222/', { host: 'dev.test', user: 'root', port: 2222 }],
  ['lin@corp.test@10.0.0.8', { host: '10.0.0.8', user: 'lin@corp.test' }],
  ['2001:db8::1', { host: '2001:db8::1' }],
  ['ssh -p 22 -L 80:b:80 dev', { host: 'ssh -p 22 -L 80:b:80 dev' }],
  ['', { host: '' }],
])('the login %j is %j', (text, login) => expect(copiedLogin(text)).toEqual(login))
