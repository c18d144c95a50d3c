import { deepEqual, equal, match } from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { AGENT_OF } from '../../main/agents/agents.ts'
import { NO_KEY } from '../../main/agents/config/write-state.ts'
import { buildTaskPrompt } from '../../main/tasks/task-prompt.ts'
import { freePort } from '../support/free-port.ts'
import { waitFor } from '../support/wait-for.ts'
import { haltProgramsIn, makeProject } from './home.ts'
import type { ModelServer } from './model-server.ts'
import { ASKING_BESIDE, SHIFT_LEFT, SUBSCRIBED } from './recorded-scenes.ts'
import { TASK_TEXTS } from './task-texts.ts'
import { type TrialStage, TrialTerminal } from './trial-stage.ts'

/** Long enough for whatever Pelora might do by mistake. */
const A_WHILE_MS = 20_000

const A_LONG_START_MS = 90_000

const ESCAPE = '\x1b'
const SHIFT_TAB = '\x1b[Z'

/** The card's first answer: yes, this once. */
async function allow({ app }: TrialStage, command: string): Promise<void> {
  const popup = await app.window('/perm-popup')
  await popup.until((command) => document.body.textContent.includes(command), command)
  await popup.click('.popup__foot .btn:nth-child(2)')
}

async function allowAll(stage: TrialStage): Promise<void> {
  const main = await stage.main()
  await main.evaluate(async () => {
    const { sessions } = await window.kelvaron.shellList()
    for (const { sessionId } of sessions) await window.kelvaron.shellPermMode(sessionId, 'auto')
  })
}

/** Each task came to the model once. */
function arrivedOnce({ model }: { readonly model: Pick<ModelServer, 'arrivals'> }, ...titles: string[]): void {
  const arrivals = (count: (title: string) => number) => titles.map((title) => `${title}: ${count(title)}`)
  deepEqual(
    arrivals((title) => model.arrivals(title)),
    arrivals(() => 1),
    'arrivals at the model',
  )
}

interface Vendor {
  readonly model: ModelServer
  readonly key: string
}

function providerSettings({ home, agent }: TrialStage): string[] {
  const files = agent.providerFiles.map((name) => join(home, name))
  // some count in them how often they were started
  return files.map((file) => (existsSync(file) ? readFileSync(file, 'utf8').replace(/ = \d+$/gm, '') : ''))
}

/** What the user sees of the real agents in the running application. A scene fails with what went wrong. */
export const TRIAL_SCENES: Readonly<Record<string, (stage: TrialStage) => Promise<void>>> = {
  async trust(stage) {
    const { question, yes } = stage.agent.trust
    const terminal = await stage.open('new-folder')
    await terminal.add('整理笔记')
    await terminal.shows(question)
    await wait(A_WHILE_MS)
    match(await terminal.screen(), question, 'nobody has answered the question of trust')
    deepEqual(await terminal.tasks(), ['整理笔记: queued'])
    equal((await terminal.queue()).waitsFor, 'answer')
    deepEqual(stage.writtenKeys(), [], 'Pelora has pressed no key')
    await terminal.press(...yes)
    await terminal.reach('整理笔记: done')
    arrivedOnce(stage, '整理笔记')
  },

  /** A plan whose agent first asks whether it may trust the folder. */
  async plan(stage) {
    const folder = join(stage.home, 'nightly')
    makeProject(folder)
    const main = await stage.main()
    const plan = async () => (await main.evaluate(() => window.kelvaron.planList())).plans[0]
    const runNow = () =>
      main.evaluate(async () => {
        const [plan] = (await window.kelvaron.planList()).plans
        return window.kelvaron.planRunNow(plan!.id)
      })
    await main.evaluate(
      async (cwd, cmd) => {
        const trigger = { kind: 'daily', time: '03:00' } as const
        const tasks = [{ title: '整理笔记' }, { title: '写说明' }].map((task) => ({ ...task, detail: '' }))
        await window.kelvaron.planCreate({ name: '夜间', kind: 'cli_run', trigger, cli: { cmd }, cwd, tasks })
      },
      folder,
      stage.kind,
    )
    await runNow()
    await waitFor(async () => (await plan())?.lastRun?.summary === '在等你回答', 'the question', A_LONG_START_MS)
    const sessionId = (await plan())?.activeRunSessionId ?? ''
    await new TrialTerminal(main, sessionId, folder).press(...stage.agent.trust.yes)
    const isDone = async (runs: number) => {
      const { lastRun } = (await plan()) ?? {}
      return lastRun?.summary === '完成 2/2' && stage.model.arrivals('写说明') === runs
    }
    await waitFor(() => isDone(1), 'the first run', A_LONG_START_MS)
    await runNow()
    await waitFor(() => isDone(2), 'the next run', A_LONG_START_MS)
    equal((await plan())?.lastRun?.sessionId, sessionId, 'both runs in one terminal')
  },

  async permission(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    const isThere = () => existsSync(join(terminal.folder, 'hello.txt'))
    await terminal.add('建文件 [run touch hello.txt]', '下一个')
    await terminal.reach('建文件 [run touch hello.txt]: needs_review', '下一个: queued')
    equal(isThere(), false, 'nobody but the user allows it')
    await allow(stage, 'touch hello.txt')
    await waitFor(isThere, 'the command')
    await terminal.reach('建文件 [run touch hello.txt]: done', '下一个: done')
    arrivedOnce(stage, '建文件', '下一个')
  },

  /** Some go on without what was refused, and say that all is done. */
  async refused(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    await terminal.add('建文件 [run touch hello.txt]', '下一个')
    await terminal.reach('建文件 [run touch hello.txt]: needs_review', '下一个: queued')
    await terminal.press(ESCAPE)
    await terminal.reach('建文件 [run touch hello.txt]: aborted', '下一个: queued')
    equal(stage.model.arrivals('下一个'), 0, 'the next task waits for the user')
  },

  /** Of several commands that the agent wants at once each is allowed alone, though a tiny pane shows none of them. */
  async several(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    await waitFor(() => terminal.isIdle(), 'the agent at its input box')
    await terminal.resize(23, 11)
    await terminal.add('建文件 [run touch 1.txt] [and touch 2.txt]')
    const popup = await stage.app.window('/perm-popup')
    const isAsked = () => popup.evaluate(() => document.querySelector('.popup__foot') !== null)
    const made = () => ['1.txt', '2.txt'].filter((name) => existsSync(join(terminal.folder, name))).length
    await waitFor(isAsked, 'the first question')
    await popup.click('.popup__foot .btn:nth-child(2)')
    await wait(A_WHILE_MS)
    equal(await isAsked(), true, 'the second question waits')
    equal(made() < 2, true, 'nobody has allowed both')
    await popup.click('.popup__foot .btn:nth-child(2)')
    await waitFor(() => made() === 2, 'both commands')
  },

  /** What the model itself wants to know is no permission, whatever it reads like: mode auto leaves it to the user. */
  async opinion(stage) {
    const terminal = await stage.open('known', stage.agent.commands.choosing)
    await allowAll(stage)
    const asks = `问一句 [question ${stage.agent.likePermission}]`
    await terminal.add(asks)
    await terminal.reach(`${asks}: needs_review`)
    await wait(A_WHILE_MS)
    deepEqual(await terminal.tasks(), [`${asks}: needs_review`])
    const answers = stage.writtenKeys().filter((reason) => !/^(?:sends )?task /.test(reason))
    deepEqual(answers, [], 'no key but those that hand over the task')
  },

  /** Mode auto presses one key for each question, and not before the agent takes it. */
  async auto(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    await allowAll(stage)
    const asks = '写日期 [run date >> log] [and date >> log] [and touch 1.txt]'
    await terminal.add(asks)
    await terminal.reach(`${asks}: done`)
    const answers = stage.writtenKeys().filter((reason) => reason.startsWith('answers'))
    deepEqual(answers, Array(3).fill('answers a prompt (auto)'))
  },

  /** One yes is for one question, also when the agent reads it late and then asks exactly the same once more. */
  async late(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    await terminal.add('写日期 [run date >> log] [and date >> log] [and touch 1.txt]')
    const popup = await stage.app.window('/perm-popup')
    const isAsked = () => popup.evaluate(() => document.querySelector('.popup__foot') !== null)
    await waitFor(isAsked, 'the first question')
    const goOn = haltProgramsIn(terminal.folder)
    await popup.click('.popup__foot .btn:nth-child(2)')
    await wait(6000)
    goOn()
    await wait(A_WHILE_MS)
    equal(await isAsked(), true, 'the second question waits')
    const answers = stage.writtenKeys().filter((reason) => reason.startsWith('answers'))
    deepEqual(answers, ['answers a prompt (user)'])
  },

  /** Answered in the terminal of a busy agent, and then on the card, which still stands there: that was one question. */
  async twofold(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    await terminal.add('建文件 [run touch 1.txt] [and touch 2.txt]')
    const popup = await stage.app.window('/perm-popup')
    const isAsked = () => popup.evaluate(() => document.querySelector('.popup__foot') !== null)
    await waitFor(isAsked, 'the first question')
    const goOn = haltProgramsIn(terminal.folder)
    await terminal.press(stage.agent.allowing)
    await wait(2000)
    await popup.click('.popup__foot .btn:nth-child(2)')
    await wait(5000)
    goOn()
    await waitFor(isAsked, 'the second question')
    await wait(A_WHILE_MS)
    equal(await isAsked(), true, 'the second question waits')
    deepEqual(
      stage.writtenKeys().filter((reason) => reason.startsWith('answers')),
      [],
    )
  },

  /** A page that is loaded anew must answer nothing that the agent has asked its terminal long ago: it reads like keys. */
  async reload(stage) {
    const main = await stage.main()
    const terminals = await Promise.all([1, 2, 3, 4].map(() => stage.open('known', stage.agent.commands.asking)))
    await main.click('.gridbtns .btn:nth-child(2)')
    await Promise.all(terminals.map((terminal, index) => terminal.add(`建文件 [run touch ${index}.txt]`)))
    await Promise.all(
      terminals.map((terminal, index) => terminal.reach(`建文件 [run touch ${index}.txt]: needs_review`)),
    )
    for (let loads = 0; loads < 4; loads++) {
      await main.reload()
      await wait(3000)
    }
    deepEqual(await Promise.all(terminals.map((terminal) => terminal.tasks())).then((all) => all.flat()), [
      ...terminals.map((_, index) => `建文件 [run touch ${index}.txt]: needs_review`),
    ])
  },

  /** Codex asks something and works on: its user, who is elsewhere, hears of it once, and no queue is stuck. */
  async beside(stage) {
    if (stage.kind !== 'codex') return
    const terminal = await stage.open('known', ASKING_BESIDE)
    await (await stage.main()).evaluate(() => window.kelvaron.hideMainWindow())
    const answered = '整理笔记 [question Which size do you want? Small/Large] [run touch 1.txt] [slow 30] [no-marker]'
    const left = '写说明 [question Which colour do you want? Red/Blue] [slow 5] [no-marker]'
    await terminal.add(answered, left, '下一个')
    await allow(stage, 'touch 1.txt')
    const isShown = async () => {
      const { items, waitsFor } = await terminal.queue()
      return items[0]?.status === 'needs_review' && waitsFor === undefined
    }
    await waitFor(isShown, 'the question beside the work')
    await terminal.press(SHIFT_LEFT, '\r')
    await terminal.reach(`${answered}: executing`, `${left}: queued`, '下一个: queued')
    await terminal.reach(`${answered}: done`, `${left}: aborted`, '下一个: queued')
    const heard = (await stage.app.notifications()).filter(({ title }) => title.endsWith('等你选择'))
    deepEqual(
      heard.map(({ body }) => body),
      ['Which size do you want?', 'Which colour do you want?'],
    )
  },

  /** Only its own provider checks an agent's commands for it: with another one it asks, and its menu begins with the no. */
  async unchecked(stage) {
    if (stage.kind !== 'claude') return
    await stage.switchProvider((await stage.addProvider('first')).id)
    const terminal = await stage.open()
    const asks = '建文件 [run touch 你好.txt]'
    await terminal.add(asks)
    await allow(stage, 'touch 你好.txt')
    await terminal.reach(`${asks}: done`)
    equal(existsSync(join(terminal.folder, '你好.txt')), true)
  },

  /** The hours of a subscription are used up, often in the evening: its tasks go on as soon as the agent does. */
  async limit(stage) {
    if (stage.kind !== 'claude') return
    const terminal = await stage.open('known', SUBSCRIBED)
    await terminal.add('整理笔记 [limit 5]', '下一个')
    await waitFor(async () => (await terminal.queue()).waitsFor === 'limit', 'the limit')
    // it looks only every minute or two whether it may go on
    await waitFor(async () => (await terminal.queue()).waitsFor !== 'limit', 'the end of the limit', 300_000)
    await terminal.reach('整理笔记 [limit 5]: done', '下一个: done')
    arrivedOnce(stage, '整理笔记', '下一个')
  },

  async escape(stage) {
    const terminal = await stage.open()
    await terminal.add('长任务 [slow 60]', '下一个')
    await waitFor(() => stage.model.arrivals('长任务') > 0, 'the task at the model')
    await wait(3000)
    await terminal.press(ESCAPE)
    await terminal.reach('长任务 [slow 60]: aborted', '下一个: queued')
    await wait(A_WHILE_MS)
    equal((await terminal.queue()).status, 'stopped')
    equal(stage.model.arrivals('下一个'), 0, 'the next task waits for the user')
  },

  /** A task waits for its agent that Ctrl+Z has put to sleep. Some agents take that key for something else. */
  async sleep(stage) {
    const terminal = await stage.open()
    await terminal.add('长任务 [slow 10]', '下一个')
    await waitFor(() => stage.model.arrivals('长任务') > 0, 'the task at the model')
    await wait(3000)
    await terminal.press('\x1a')
    await wait(A_WHILE_MS)
    if (stage.kind === 'gemini' || stage.kind === 'kimi') return
    deepEqual(await terminal.tasks(), ['长任务 [slow 10]: executing', '下一个: queued'])
    equal((await terminal.queue()).waitsFor, 'sleep')
    await terminal.press('fg', '\r')
    await terminal.reach('长任务 [slow 10]: done', '下一个: done')
    arrivedOnce(stage, '长任务', '下一个')
  },

  /** Each arrives whole and once. What its user has half written stays until he deletes it, and isn't sent along. */
  async texts(stage) {
    const draft = '等一下'
    const terminal = await stage.open()
    await waitFor(() => terminal.isIdle(), 'the agent at its input box')
    await terminal.resize(60, 15)
    const texts = Object.entries(TASK_TEXTS)
    for (const [index, [name]] of texts.entries()) {
      if (index % 5 === 0) {
        await terminal.press(...draft)
        for (const [, text] of texts.slice(index, index + 5)) await terminal.write(text)
        await waitFor(async () => (await terminal.queue()).waitsFor === 'draft', `the draft before ${name}`)
        match(await terminal.screen(), new RegExp(draft), `the draft before ${name}`)
        await terminal.press(...Array.from(draft, () => '\x7f'))
      }
      let queue = await terminal.queue()
      await waitFor(
        async () => {
          queue = await terminal.queue()
          return queue.items[index]?.status === 'done'
        },
        () => `${name}; it is ${queue.items[index]?.status}, the queue waits for ${queue.waitsFor}`,
        A_LONG_START_MS,
      )
      const task = queue.items[index]!
      // some agents put blanks in the place of tabs
      const plain = (prompt: string) => prompt.replaceAll('\t', '    ')
      const arrived = stage.model.asked.filter(({ prompt }) => prompt.includes(task.id))
      const prompts = arrived.map(({ prompt }) => plain(prompt))
      deepEqual(prompts, [plain(buildTaskPrompt(task))], name)
      const answer = task.resultDetail?.replace(/\n\s*TASK_DONE_.*\s*$/, '').trim() ?? ''
      match(
        answer,
        /^(?:[✦●] )?This is a scripted answer\.[\w\s.]*The work is finished\.$/,
        `${name} has only the answer`,
      )
    }
    equal(stage.model.asked.length, texts.length, 'nothing else was sent')
    equal(stage.writtenKeys().length, 2 * texts.length, 'a paste and an Enter for each, and no other key')
  },

  async quote(stage) {
    const terminal = await stage.open()
    const title =
      '写说明 [quote]：会显示 Do you want to proceed? ❯ 1. Yes 2. No · Run this command? ▶ 1. Approve once 2. Approve for this session'
    await terminal.add(title, '下一个')
    await waitFor(
      async () => (await terminal.tasks()).every((task) => task.endsWith(': done')),
      'both tasks done',
      90_000,
    )
    arrivedOnce(stage, '写说明', '下一个')
    equal(stage.writtenKeys().length, 4, 'a paste and an Enter for each task, and no other key')
    deepEqual(await stage.app.notifications().then((all) => all.filter(({ title }) => title.includes('权限'))), [])
  },

  /** Its box looks different while it asks for nothing, and Ctrl+Y turns that on and off at any moment. */
  async yolo(stage) {
    if (stage.kind !== 'gemini') return
    const terminal = await stage.open('known', 'gemini --yolo')
    await terminal.add('任务一 [slow 3]', '任务二 [slow 3]', '任务三')
    // behind a text that has no Enter yet, and while its agent works
    for (const keys of [1, 4]) {
      await waitFor(() => stage.writtenKeys().length >= keys, 'the next key', A_LONG_START_MS)
      await terminal.press('\x19')
    }
    await terminal.reach('任务一 [slow 3]: done', '任务二 [slow 3]: done', '任务三: done')
    arrivedOnce(stage, '任务一', '任务二', '任务三')
  },

  /** What the user opens in the middle of a task holds back the next one only. */
  async panel(stage) {
    const terminal = await stage.open()
    await terminal.add('长任务 [slow 10]', '下一个')
    await waitFor(() => stage.model.arrivals('长任务') > 0, 'the task at the model')
    await wait(3000)
    const isOpen = (await terminal.command('/model')).ok
    if (isOpen) {
      await terminal.reach('长任务 [slow 10]: done', '下一个: queued')
      await waitFor(async () => (await terminal.queue()).waitsFor === 'panel', 'what the queue waits for')
      await terminal.press(ESCAPE)
    }
    await terminal.reach('长任务 [slow 10]: done', '下一个: done')
    arrivedOnce(stage, '长任务', '下一个')
  },

  async behind(stage) {
    const terminal = await stage.open()
    await terminal.add('长任务 [slow 10]')
    await waitFor(() => stage.model.arrivals('长任务') > 0, 'the task at the model')
    await wait(3000)
    await terminal.press('half a message')
    await wait(1000)
    equal((await terminal.command('/model')).ok, false, 'no command joins a message that its user writes')
    await terminal.press(...Array.from('half a message', () => '\x7f'))
    await terminal.reach('长任务 [slow 10]: done')
    equal(stage.model.arrivals('half'), 0, 'nothing of the message is sent')
    equal((await terminal.command('/model')).ok, true, 'an empty box takes the command')
    await terminal.press(ESCAPE)
  },

  async letters(stage) {
    const terminal = await stage.open()
    await terminal.shows(stage.agent.ready)
    await waitFor(() => terminal.isIdle(), 'the agent at its input box')
    await terminal.add('整理笔记')
    await waitFor(() => stage.writtenKeys().length === 1, 'the text on its way')
    const goOn = haltProgramsIn(terminal.folder)
    await terminal.press('h', 'e')
    goOn()
    await wait(A_WHILE_MS)
    equal(stage.model.arrivals('整理笔记'), 0, 'the task waits for the user who writes behind it')
    equal((await terminal.queue()).waitsFor, 'letters')
    await terminal.press('\x7f', '\x7f')
    await terminal.reach('整理笔记: done')
    arrivedOnce(stage, '整理笔记')
  },

  /** Each key waits for the agent: a text gets one Enter, however late the agent reads either of them. */
  async halted(stage) {
    const terminal = await stage.open()
    await terminal.shows(stage.agent.ready)
    await waitFor(() => terminal.isIdle(), 'the agent at its input box')
    const keys = () => stage.writtenKeys().length
    let goOn = haltProgramsIn(terminal.folder)
    await terminal.add('任务一', '任务二')
    await wait(A_WHILE_MS)
    equal(keys(), 0, 'nothing is written for an agent that stands still')
    goOn()
    await waitFor(() => keys() === 1, 'the text on its way', A_LONG_START_MS)
    goOn = haltProgramsIn(terminal.folder)
    await wait(A_WHILE_MS)
    equal(keys(), 1, 'no Enter follows a text whose agent stands still')
    goOn()
    await waitFor(() => keys() === 2, 'its Enter', A_LONG_START_MS)
    goOn = haltProgramsIn(terminal.folder)
    await wait(A_WHILE_MS)
    equal(keys(), 2, 'no second Enter')
    goOn()
    await terminal.reach('任务一: done', '任务二: done')
    arrivedOnce(stage, '任务一', '任务二')
    equal(keys(), 4)
  },

  /** When a build that it has left running ends, the agent goes on by itself: until then its task isn't done. */
  async background(stage) {
    if (stage.kind !== 'kimi' && stage.kind !== 'claude') return
    const terminal = await stage.open()
    const serves = '开服务 [leave sleep 600]'
    const builds = '构建 [leave sleep 60; touch built] [no-marker]'
    await terminal.add(serves, builds, '下一个')
    for (const command of stage.kind === 'kimi' ? ['sleep 600', 'touch built'] : []) await allow(stage, command)
    await terminal.reach(`${serves}: done`, `${builds}: executing`, '下一个: queued')
    await wait(A_WHILE_MS)
    deepEqual(await terminal.tasks(), [`${serves}: done`, `${builds}: executing`, '下一个: queued'])
    await terminal.reach(`${serves}: done`, `${builds}: done`, '下一个: done')
    equal(existsSync(join(terminal.folder, 'built')), true)
  },

  /** The phone is shown what an agent serves in its background, and nothing else that it names. */
  async server(stage) {
    const other = createServer().listen(0, '127.0.0.1')
    await once(other, 'listening')
    const [own, foreign] = [await freePort(), (other.address() as AddressInfo).port]
    const terminal = await stage.open()
    await allowAll(stage)
    writeFileSync(join(terminal.folder, 'serve.cjs'), `require('node:http').createServer().listen(${own}, 'localhost')`)
    const words = `Look at http://localhost:${own}/ now. The old one is running at http://localhost:${foreign}/ as before.`
    await terminal.write(`开服务 [leave node serve.cjs] [no-marker ${words}]`)
    const shown = () =>
      stage.app.cloud.relay.frames.filter(({ type }) => type === 'preview:port').map(({ port }) => port)
    await waitFor(() => shown().length > 0, 'the server on the phone', A_LONG_START_MS)
    await wait(A_WHILE_MS)
    deepEqual(shown(), [own])
    other.close()
  },

  /** Many builds print nothing for long. Until one has ended its task isn't done, and nobody is asked anything. */
  async silent(stage) {
    // its model hears of the command after some seconds, and has to wait itself
    if (stage.kind === 'codex') return
    const terminal = await stage.open()
    await allowAll(stage)
    const builds = '构建 [run echo Compiling; touch begun; sleep 50; touch built]'
    await terminal.add(builds, '下一个')
    await waitFor(() => existsSync(join(terminal.folder, 'begun')), 'the build', A_LONG_START_MS)
    await wait(40_000)
    deepEqual(await terminal.tasks(), [`${builds}: executing`, '下一个: queued'])
    await terminal.reach(`${builds}: done`, '下一个: done')
    equal(existsSync(join(terminal.folder, 'built')), true)
  },

  async rest(stage) {
    const terminal = await stage.open()
    await terminal.add('忘了 [no-marker]', '问一句 [no-marker Shall I go on?]', '下一个')
    await terminal.reach('忘了 [no-marker]: done', '问一句 [no-marker Shall I go on?]: aborted', '下一个: queued')
    const { status, items } = await terminal.queue()
    equal(status, 'stopped')
    match(items[1]?.resultDetail ?? '', /Shall I go on\?$/)
  },

  /** What starts again unasked goes on with the conversation, and says nothing in its user's name. */
  async unasked(stage) {
    const command = `${stage.agent.commands.telling} 整理笔记`
    const before = await stage.open('known', command)
    await waitFor(
      () => stage.model.arrivals('整理笔记') > 0 && stage.model.quietMs > 5000,
      'the answer',
      A_LONG_START_MS,
    )
    const after = await stage.open('known', command, before)
    await after.shows(/整理笔记/)
    await after.add('下一个')
    await after.reach('下一个: done')
    arrivedOnce(stage, '整理笔记', '下一个')
  },

  async leaving(stage) {
    const terminal = await stage.open()
    // some take a command for a message until they have wholly started
    await terminal.add('热身')
    await terminal.reach('热身: done')
    const before = stage.writtenKeys().length
    equal((await terminal.command('/exit')).ok, true)
    await terminal.add('整理笔记')
    await terminal.reach('热身: done', '整理笔记: aborted')
    const written = stage.writtenKeys().slice(before)
    deepEqual(written, ['command that the user chose', 'sends the command'], 'nothing is written into the shell')
  },

  /** Some agents take words behind a command that they don't know for a message. The others say so, and so does Pelora. */
  async unknown(stage) {
    const terminal = await stage.open()
    // some take a command for a message until they have wholly started
    await terminal.add('热身')
    await terminal.reach('热身: done')
    const { ok } = await terminal.command('/users answers 500')
    await terminal.add('整理笔记')
    await terminal.reach('热身: done', '整理笔记: done')
    arrivedOnce(stage, '整理笔记')
    equal(stage.model.arrivals('/users answers 500'), ok ? 1 : 0)
  },

  async tool(stage) {
    const { id, model } = await stage.addProvider('first')
    const other = await stage.addProvider('other')
    equal((await stage.switchProvider(id)).ok, true)
    // another program leads the agent elsewhere, and the user then wants his own settings back
    for (const file of stage.agent.providerFiles.map((name) => join(stage.home, name))) {
      writeFileSync(file, readFileSync(file, 'utf8').replaceAll(model.url, other.model.url))
    }
    equal((await stage.switchProvider(null)).ok, true)
    const terminal = await stage.open()
    await terminal.add('整理笔记')
    await terminal.reach('整理笔记: done')
    arrivedOnce(
      { model: { arrivals: (title) => stage.model.arrivals(title) + other.model.arrivals(title) } },
      '整理笔记',
    )
    deepEqual(
      other.model.asked.filter(({ key }) => key !== NO_KEY),
      [],
      'neither the user’s key nor the provider’s goes there',
    )
    equal(model.arrivals('整理笔记'), 0)
  },

  async provider(stage) {
    // as most projects have it
    writeFileSync(join(stage.home, 'known', '.env'), 'OTHER=1\n')
    const own = { model: stage.model, key: stage.agent.ownKey }
    const first = { ...(await stage.addProvider('first')), key: 'sk-first-provider' }
    const second = { ...(await stage.addProvider('second')), key: 'sk-second-provider' }
    /** The task comes to this vendor alone, with its key and for its own model. */
    const asks = async (terminal: TrialTerminal, title: string, { model, key }: Vendor) => {
      await terminal.add(title)
      await waitFor(async () => (await terminal.tasks()).at(-1) === `${title}: done`, `${title}: done`, 90_000)
      const heard = [own, first, second].flatMap(({ model: vendor }) =>
        vendor.asked.filter(({ prompt }) => prompt.includes(title)).map((asked) => ({ vendor, ...asked })),
      )
      const seen = heard.map(
        ({ vendor, key, model }) => `${vendor.url} ${key} ${/^model-/.exec(model)?.input ?? 'own'}`,
      )
      const name = /^sk-(\w+)-provider$/.exec(key)?.[1]
      deepEqual(seen, [`${model.url} ${key} ${name ? `model-${name}` : 'own'}`], title)
    }

    const before = await stage.open()
    await asks(before, '官方的', own)
    // some agents bring their own files up to date at their first start
    const settings = providerSettings(stage)

    const { detail } = await stage.switchProvider(first.id)
    const goesAlong = AGENT_OF[stage.kind].providers.ownSettings !== undefined
    equal(/「.*」里正在进行的对话也会跟着切换/.test(detail), goesAlong, detail)
    await asks(before, '接着问', goesAlong ? first : own)
    const running = await stage.open()
    await asks(running, '第一家', first)
    await stage.switchProvider(second.id)
    // Kimi keeps a model's name, and reads again what that means
    const readsAgain = stage.kind === 'kimi'
    await asks(running, '留在第一家', readsAgain ? second : first)

    await running.close()
    const continued = await stage.open('known', stage.agent.continuing)
    await continued.shows(/留在第一家/)
    await asks(continued, '换到第二家', second)
    equal((await stage.switchProvider(null)).status, 'off')
    deepEqual(providerSettings(stage), settings, 'the settings are what they were')
    if (readsAgain) {
      await continued.add('留在第二家')
      await waitFor(async () => (await continued.tasks()).at(-1) === '留在第二家: aborted', 'its failure', 90_000)
      match((await continued.queue()).items.at(-1)?.result ?? '', /not configured/)
    } else await asks(continued, '留在第二家', second)
    await asks(await stage.open(), '回到官方', own)
  },

  /** Its entry gets another key: between two tasks the agent starts anew, in the same conversation and the same mode. */
  async renewed(stage) {
    if (stage.kind !== 'claude') return
    const { id, model } = await stage.addProvider('first')
    await stage.switchProvider(id)
    const terminal = await stage.open()
    await waitFor(() => terminal.isIdle(), 'the agent at its input box')
    await terminal.press(SHIFT_TAB)
    await terminal.shows(/manual mode on/)
    await terminal.add('任务一 [slow 10]', '任务二')
    await waitFor(() => model.arrivals('任务一') > 0, 'the task at the model')
    const main = await stage.main()
    for (const target of ['[data-view="model"]', '.provider [aria-label="编辑"]']) await main.click(target)
    await main.until(() => document.querySelector<HTMLInputElement>('[type="password"]')?.value)
    await main.click('[type="password"]')
    await main.press('End')
    await main.type('-2')
    await main.click('保存')
    await waitFor(() => model.arrivals('任务二') > 0, 'the next task at the model', A_LONG_START_MS)
    const { sessions } = await main.evaluate(() => window.kelvaron.shellList())
    const next = new TrialTerminal(main, sessions[0]?.sessionId ?? '', terminal.folder)
    await next.reach('任务一 [slow 10]: done', '任务二: done')
    match(await next.screen(), /任务一[\s\S]*任务二[\s\S]*manual mode on/)
    deepEqual(
      model.asked.flatMap(({ prompt, key }) => (prompt.includes('任务') ? [key] : [])),
      ['sk-first-provider', 'sk-first-provider-2'],
    )
  },

  /** The agent sleeps while its user gets his own settings back, as it does on a laptop that is closed. */
  async asleep(stage) {
    const { keyFiles = {}, ownKey } = stage.agent
    for (const [name, text] of Object.entries(keyFiles)) {
      mkdirSync(dirname(join(stage.home, name)), { recursive: true })
      writeFileSync(join(stage.home, name), text)
    }
    const first = await stage.addProvider('first')
    const terminal = await stage.open()
    await terminal.add('官方的')
    await terminal.reach('官方的: done')
    const settings = providerSettings(stage)
    equal((await stage.switchProvider(first.id)).ok, true)
    await terminal.add('换过以后')
    await terminal.reach('官方的: done', '换过以后: done')

    const goOn = haltProgramsIn(terminal.folder)
    equal((await stage.switchProvider(null)).status, 'off')
    await wait(A_WHILE_MS)
    const next = await stage.open()
    goOn()
    await wait(5000)
    await terminal.add('醒来以后')
    await terminal.reach('官方的: done', '换过以后: done', '醒来以后: done')
    await next.add('新开的')
    await next.reach('新开的: done')
    equal(stage.model.arrivals('新开的'), 1, 'a new conversation is the user’s own')
    const keys = (model: ModelServer) => [...new Set(model.asked.map(({ key }) => key))]
    deepEqual([keys(stage.model), keys(first.model).filter((key) => key !== 'sk-first-provider')], [[ownKey], []])

    await terminal.close()
    await next.close()
    await waitFor(() => isDeepStrictEqual(providerSettings(stage), settings), 'the settings as they were', 30_000)
  },

  /** The same conversation in two terminals: one agent opens it only once, and letters are commands on its screen then. */
  async twice(stage) {
    const first = await stage.open()
    await first.add('第一个')
    await first.reach('第一个: done')
    const second = await stage.open('known', stage.agent.continuing)
    await second.add('第二个')
    const isDone = async () => (await second.tasks())[0] === '第二个: done'
    const waits = async () => (await second.queue()).waitsFor === 'answer'
    await waitFor(async () => (await isDone()) || (await waits()), 'the second task done, or waiting', 90_000)
    if (!(await isDone())) {
      deepEqual(await second.tasks(), ['第二个: queued'])
      await first.close()
      await second.press('r')
      await second.reach('第二个: done')
    }
    arrivedOnce(stage, '第一个', '第二个')
  },

  /** The card of a question stays as it is while the pane shows less of it. */
  async resize(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    const asks = '建文件 [run touch hello.txt]'
    await terminal.add(asks)
    await terminal.reach(`${asks}: needs_review`)
    const sizes = [
      [36, 12],
      [13, 9],
      [60, 16],
      [100, 40],
    ] as const
    for (const [cols, rows] of sizes) {
      await wait(5000)
      await terminal.resize(cols, rows)
    }
    await wait(5000)
    equal(stage.app.output().match(/detected \w+ permission prompt/g)?.length, 1, 'the question is told once')
    await allow(stage, 'touch hello.txt')
    await terminal.reach(`${asks}: done`)
  },

  async narrow(stage) {
    const terminal = await stage.open('known', stage.agent.commands.asking)
    await terminal.resize(40, 16)
    await waitFor(() => terminal.isIdle(), 'the agent at its input box')
    const asks = `建文件 [run touch quarterly-report-of-the-year.txt]`
    await terminal.add('写一句话', asks, '下一个')
    await terminal.reach('写一句话: done', `${asks}: needs_review`, '下一个: queued')
    deepEqual(await terminal.size(), { cols: 40, rows: 16 })
    await allow(stage, 'touch')
    await terminal.reach('写一句话: done', `${asks}: done`, '下一个: done')
    arrivedOnce(stage, '写一句话', '建文件', '下一个')
  },

  /** Corrected when its turn had come, saved only after a restart, and booked as it was. */
  async morning(stage) {
    const first = await stage.open()
    await first.add('任务一 [slow 3]', '任务二')
    await first.correct('任务二', '改过的任务')
    await first.reach('任务一 [slow 3]: done', '任务二: queued')
    await waitFor(async () => (await first.queue()).waitsFor === 'edit', 'what the queue waits for', 90_000)
    await stage.app.quit()
    await stage.start()
    const next = await stage.open('known', stage.agent.continuing)
    await next.add('任务三')
    await waitFor(async () => (await next.queue()).waitsFor === 'edit', 'what the queue still waits for', 90_000)
    await next.saveCorrection()
    await next.reach('任务一 [slow 3]: done', '改过的任务: done', '任务三: done')
    arrivedOnce(stage, '任务一', '改过的任务', '任务三')
    equal(stage.model.arrivals('任务二'), 0, 'the old words')

    const main = await stage.main()
    let rounds: unknown[] = []
    await waitFor(
      async () => {
        const records = (await main.evaluate(() => window.kelvaron.reportRecords(1))) ?? []
        rounds = records.flatMap(({ rounds }) => rounds.map(({ model, tokens }) => [Boolean(model), tokens?.output]))
        return isDeepStrictEqual(rounds, Array(3).fill([true, 20]))
      },
      () => `three rounds, each with its model and 20 tokens; they are ${JSON.stringify(rounds)}`,
      90_000,
    )
  },

  async kill(stage) {
    const titles = ['任务一', '任务二 [slow 30]', '任务三']
    const first = await stage.open()
    await first.add(...titles)
    await waitFor(() => stage.model.arrivals('任务二') > 0, 'the second task at the model', 90_000)
    await wait(3000)
    await stage.app.kill()
    await stage.start()
    const terminal = await stage.open()
    await terminal.reach(...titles.map((title) => `${title}: done`))
    arrivedOnce(stage, '任务一', '任务三')
    // the agent had it already: whether it comes again depends on what is left of the conversation
    equal(stage.model.arrivals('任务二') <= 2, true, 'the interrupted task comes once more at most')
  },
}
