import { type ScreenRules, words } from '../screen.ts'

/** In English, or in Chinese where its user has set that. */
export const screen: ScreenRules = {
  boxes: [
    {
      upper: /^ ╭(?: ! (?:shell mode|Shell 模式) )?─+(?: ↑ \d+ more ─+)?╮/,
      prompt: /^( │ (?:> |(?=!)))(.*?)\s*│\s*$/,
      lower: /^ ╰─+(?: ↓ \d+ more ─+)?╯/,
    },
  ],
  placeholders: [],
  work: [
    /^ {2}[🌑🌒🌓🌔🌕🌖🌗🌘](?:\s|$)/u,
    /^ {2}[⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏] \S/,
    // in the middle of a task, with a sign that comes and goes
    /^ [● ] (?:Compacting context|正在压缩上下文)…/,
  ],
  leftRunning: /\[\d+ (?:(?:task|agent)s? running|个(?:任务|智能体)运行中)\]/,
  cursor: '▶→❯',
  questions: [
    /^ .*↵ (?:choose|confirm|save|选择|确认|保存)|^ +↑\/?↓ se|^ +↑\/↓ 移/m,
    // whether it may take over what an older version has left
    /^ .*⏎ (?:select|continue)/m,
    /^ +(?:↑↓ navigate · Enter select · Esc exit|Enlarge terminal to revi)/m,
    /^ +(?:↑↓ 移动 · Enter 确认 · Esc 退出|终端太小，放大后)/m,
    // at its first start after an update, a moment after its input box
    /^ +(?:Fullscreen mode is here|全屏模式来了)/m,
    // whether it may install a new version, before anything else
    /^↑↓ choose · Enter confirm/m,
    // in a small pane the keys, which stand above, have left the screen
    /^ +❯ (?:Trust this folder|Trust and continue|Don't trust|Exit|信任并继续|退出)\s*$/m,
  ],
  choice: /↑↓(?:s|移动\d)/,
  panels: [/^ .*· (?:Enter (?:select|确认)|Esc (?:cancel|取消))/m, /\besc \/ enter \/ q (?:to cancel|关闭)/i],
  // its status line stays there as well: the model, and what it works on
  keys: /↑\/↓ (?:select|移动) · |^ \S+ {2}\S/,
  prompts: [
    {
      cli: 'kimi',
      pattern: words(
        '(?:▶(?:run this command|write this file|apply these edits|stop this task|approve[^?▶]{1,60}',
        '|运行这条命令|写入这个文件|应用这些修改|停止这个任务|批准[^？▶]{1,60})[?？]',
        '(?:(?!▶(?:run|write|apply|stop|approve|运行|写入|应用|停止|批准))[^]){0,3000}?)?',
        // in a small pane they are cut short
        '(?:approve once|批准一次|1[.)] (?:a[a-z]*|批准?)\\.{3})[^]{0,120}?(?:approve for this session|reject|3[.)] [r拒])',
      ),
      options: [
        { label: '允许一次', key: '1' },
        { label: '本会话允许', key: '2' },
        { label: '拒绝', key: '3' },
      ],
      begins: /^\s*▶ ?(?:(?:Run|Write|Stop) this |Apply these |Approve |运行这条|写入这个|应用这些|停止这个|批准 )/,
    },
  ],
  // a scroll bar, where a low pane has room for a part of the command
  folded: /┃\s*$/,
  sent: /^ [✨❯] /,
  message:
    /^ (?:● | {2}(?=Interrupted by user|已手动中断|Error: (?:\[|LLM not set|Failed to start)|错误：(?:\[|还没有设置模型|开始)))/,
  afterMessage: /^ {3}(?:(?:Approved|Rejected): |已(?:批准|拒绝)：)/,
  stopped: /^ {3}(?:Interrupted by user|已手动中断)/,
  // its user may have said what to do instead, and have allowed other commands
  refused:
    /(?:^|\n)(?: ✗ .*| {3}.* · (?:interrupted|已中断))(?:\n(?! [✨❯✗] | ● (?!.* · )).*)*?\n {3}(?:Rejected: |已拒绝：)(?!.*(?:— "|（反馈：))/,
  failed: /^ {3}(?:Error: |错误：)(?:\[[\w.]+\] |(?=LLM not set|Failed to start|还没有设置模型|开始))(?<reason>.*)/,
}
