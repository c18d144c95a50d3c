import { expect, test } from 'vitest'
import { commandLinesIn, commandsIn } from './command-line.ts'

test.each([
  ['cd app && sudo -u app nohup ./run.sh stop >log 2>&1; \\cp -a x y | /bin/cat', ['cd', './run.sh', 'cp', 'cat']],
  ['kill -9 $(ps -ef | grep "[a]pp.jar") # mv', ['kill']],
  ['if [ -f a ]; then mv a b; fi', ['[', 'mv']],
  ['[[ -f 备份 ]] && LANG=C env A=b 部署.sh', ['[[', '部署.sh']],
  ['timeout 60 ./run; ls | xargs -n 1 rm -r; sudo -i', ['./run', 'ls', 'rm', 'sudo']],
  ['A=b', ['']],
  ['cat <<END >a\nrm x\nEND', ['cat']],
  // nobody knows what else such lines start
  ["mv a b; echo 'open", ['mv', 'echo', '?']],
  ['fi', ['?']],
])('%s starts %j', (line, programs) => {
  expect(commandsIn(line).map(({ program }) => program)).toEqual(programs)
})

test('says how each one runs, and into which files it prints', () => {
  const commands = commandsIn('cd app && (./a; ./b >"$LOG") &>all & ls | wc 2>/dev/null <list')
  expect(commands.map(({ runs, writes }) => [runs, ...writes])).toEqual([
    ['in background'],
    ['in background', 'all'],
    ['in background', 'all', '"$LOG"'],
    ['apart'],
    ['apart', '/dev/null'],
  ])
})

test.each([
  ['cd app\n\n  # start it\n./start.sh &', ['cd app', '# start it', './start.sh &']],
  [
    'if [ "$PID" ]; then\n  # by force\n  kill -9 $PID\n  sleep 1\nfi\n./start.sh',
    ['if [ "$PID" ]; then kill -9 $PID; sleep 1; fi', './start.sh'],
  ],
  ['for port in 80 81\ndo\n  ./start.sh $port &\ndone', ['for port in 80 81; do ./start.sh $port & done']],
  ['nohup java \\\n  -jar app.jar \\\n  >app.log 2>&1 &', ['nohup java -jar app.jar >app.log 2>&1 &']],
  ['echo "A=1\nB=2" >.env', ['echo "A=1', 'B=2" >.env']],
  ['fi\n./start.sh', ['fi', './start.sh']],
])('%j is typed as %j', (script, lines) => expect(commandLinesIn(script)).toEqual(lines))
