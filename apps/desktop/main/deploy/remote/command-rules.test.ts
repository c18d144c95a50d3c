import { commandsIn } from '@kelvaron/shared/command-line'
import { expect, test } from 'vitest'
import { cdTargetOf, conditionOf, isFine, mayGoOn, mayOpenShell, withoutLog } from './command-rules.ts'

test.each([
  ['cd app; sudo -u app pkill -f app.jar', true],
  ['ps -ef | grep app.jar | grep -v grep', true],
  ['[[ -f pid ]] && kill $(cat pid)', true],
  ['PID=$(pgrep -f app.jar)', true],
  ['kill $(cat app.pid) 2>/dev/null', true],
  ['mkdir -p bak && cp app.jar bak 2>/dev/null', false],
  ['test -f app.jar', false],
  ['./test', false],
  ['if grep -q x a; then ./deploy; fi', false],
])('%s says nothing and fails: it may only have found nothing: %s', (command, may) =>
  expect(isFine({ status: 1, output: '' }, command)).toBe(may),
)

test.each([
  ['tail -n 3 app.log', 'db: Connection refused', true],
  ['cd logs && sudo cat app.log | grep -i error', 'open a: Permission denied', true],
  ['date; LOG=app.log; tail $LOG', 'db: Connection refused', true],
  ['systemctl restart app && systemctl status app', 'app[12]: db: Connection refused', true],
  ['docker logs --tail 50 app', 'db: Connection refused', true],
  ['docker restart app; docker logs app', 'Error response from daemon: No such file or directory', false],
  ['export KEY=$(cat gone); tail app.log', 'cat: gone: No such file or directory', false],
  ['cat gone; cat app.log', 'cat: gone: No such file or directory\nup', false],
  ['sh stop.sh; tail app.log', 'db: Connection refused', false],
  ['cat a >b', 'a: Permission denied', false],
  ['sh start.sh', 'start.sh: 3: java: not found\nstarted', false],
  ['sh start.sh', 'start.sh: 行 3: java: 未找到命令\nstarted', false],
  ['cd /data/app; ./start.sh', 'bash: cd: /data/app: 没有那个文件或目录', false],
  ['tail app.log', 'db: 拒绝连接', true],
])('%s only shows that somebody else has failed: %s: %s', (command, output, may) =>
  expect(isFine({ status: 0, output }, command)).toBe(may),
)

const NO_LOG = "tail: cannot open 'a.log' for reading: No such file or directory\ntail: no files remaining\n"
test.each([
  ['./app >a.log & tail -f a.log', 1, NO_LOG, true],
  ['./app >a.log & tail -F a.log', 143, "tail: 'a.log' has appeared;  following new file\n", true],
  ['./app >a.log & timeout 9 tail -f a.log', 124, 'up\n', true],
  ['./app start && tail -f a.log', 1, 'port taken\n', false],
  ['timeout 9 ./app start && tail -f a.log', 124, '', false],
  ['./app >a.log; tail -f a.log', 1, `sh: 1: ./app: not found\n${NO_LOG}`, false],
  ['tail -f a.log | grep -m1 up', 1, NO_LOG, false],
])('%s ends with %s and %j: only its log has ended: %s', (command, status, output, isLog) =>
  expect(isFine(withoutLog({ status, output }, commandsIn(command)), command)).toBe(isLog),
)

test.each([
  ['kill -9 $(pgrep -f app.jar)', 2, 'bash: kill: usage: kill [-s sigspec] pid', true],
  ["ps -ef | grep app.jar | awk '{print $2}' | xargs kill", 123, 'Usage:\n kill [options] <pid> [...]', true],
  ['kill $(cat app.pid)', 1, 'kill: (4711) - No such process', true],
  ['kill 1', 1, 'kill: (1) - Operation not permitted', false],
  ['kill $(cat app.pid) && rm app.pid', 1, 'cat: app.pid: No such file or directory\nkill: usage: kill', true],
  ['kill $(cat app.pid); ./start', 0, 'cat: app.pid: No such file or directory\nkill: usage: kill', true],
  ['kill $(cat app.pid); ./start', 0, 'cat: app.conf: No such file or directory', false],
  ['pm2 delete app', 1, '[PM2][ERROR] Process or Namespace app not found', true],
  ['killall -9 app', 1, 'app: no process found', true],
  ['forever stop app', 1, 'error:   Forever cannot find process with id: app', true],
  ['pm2 delete app', 127, 'sh: 1: pm2: not found', false],
  ['docker stop web && docker rm web', 1, 'Error response from daemon: No such container: web', true],
  ['tmux kill-session -t app', 1, 'error connecting to /tmp/tmux-0/default (No such file or directory)', true],
  ['sh bin/shutdown.sh', 1, 'Tomcat may not be running.\njava.net.ConnectException: Connection refused', true],
  [
    'docker stop $(docker ps -q)',
    1,
    '"docker stop" requires at least 1 argument.\n\nUsage:  docker stop [OPTIONS]',
    true,
  ],
  ['./stop.sh', 1, 'Usage: stop.sh {web|api}', false],
  ['sh bin/shutdown.sh', 1, 'JAVA_HOME is not defined correctly', false],
  ['kill $(pgrep -f app.jar) && ./start', 2, 'kill: usage: kill', false],
])('%s ends with %s and %j: there was nobody to end: %s', (command, status, output, isNobody) =>
  expect(isFine({ status, output }, command)).toBe(isNobody),
)

test.each([
  ['[ -f .env ] && source .env', '[ -f .env ]'],
  ['test -d logs && rm -r logs && mkdir logs', 'test -d logs'],
  ['[[ -f 备份 ]] && cat 备份 | sh', '[[ -f 备份 ]]'],
  ['test -f app.jar', undefined],
  ['[ -f a ] && [ -f b ]', undefined],
  ['! [ -f a ] && ./a', undefined],
  ['[ -f a ] || ./a', undefined],
  ['[ "$(git pull)" = new ] && ./a', undefined],
  ['[ -f a ] && ./a; ./b', undefined],
  ['cd a && ./b', undefined],
])('%s does nothing without %s', (command, condition) => expect(conditionOf(command)).toBe(condition))

test.each([
  ['cd /data/app', '/data/app'],
  ["cd '/data/my app' && ls", '/data/my app'],
  ['cd bin', 'bin'],
  ['cdrecord x', undefined],
])('%s goes to %s', (command, folder) => expect(cdTargetOf(command)).toBe(folder))

test.each([
  ['sudo -i', true],
  ['docker exec -it web bash', true],
  ['sudo unshare -p ./enter', true],
  ['cd /opt/docker && ./stop', false],
])('%s may leave another shell in front: %s', (command, may) => expect(mayOpenShell(command)).toBe(may))

test.each([
  ['cd app && sleep 60', false],
  ['./update', true],
  ['sh update', true],
  ['sleep 60; rm old', true],
  ['(sleep 60)', true],
])('%s may go on behind Ctrl-C: %s', (command, may) => expect(mayGoOn(command)).toBe(may))
