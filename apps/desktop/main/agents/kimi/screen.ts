import { type ScreenRules, words } from '../screen.ts'

export const screen: ScreenRules = {
  boxes: [
    {
      upper: /^ ╭(?: ! shell mode )?─+(?: ↑ \d+ more ─+)?╮/,
      prompt: /^( │ (?:> |(?=!)))(.*?)\s*│\s*$/,
      lower: /^ ╰─+(?: ↓ \d+ more ─+)?╯/,
    },
  ],
  placeholders: [],
  work: [
    /^ {2}[🌑🌒🌓🌔🌕🌖🌗🌘](?:\s|$)/u,
    /^ {2}[⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏] \S/,
    // in the middle of a task, with a sign that comes and goes
    /^ [● ] Compacting context…/,
  ],
  leftRunning: /\[\d+ (?:task|agent)s? running\]/,
  cursor: '▶→❯',
  questions: [
    /^ .*(?:↵ choose|↵ confirm|↵ save)|^ +↑\/?↓ se/m,
    // whether it may take over what an older version has left
    /^ .*⏎ (?:select|continue)/m,
    /^ +(?:↑↓ navigate · Enter select · Esc exit|Enlarge terminal to revi)/m,
    // at its first start after an update, a moment after its input box
    /^ +Fullscreen mode is here/m,
    // whether it may install a new version, before anything else
    /^↑↓ choose · Enter confirm/m,
    // in a small pane the keys, which stand above, have left the screen
    /^ +❯ (?:Trust this folder|Trust and continue|Don't trust|Exit)\s*$/m,
  ],
  choice: /↑↓s/,
  panels: [/^ .*· (?:Enter select|Esc cancel)\b/m, /\besc \/ enter \/ q to cancel\b/i],
  // its status line stays there as well: the model, and what it works on
  keys: /↑\/↓ select · |^ \S+ {2}\S/,
  prompts: [
    {
      cli: 'kimi',
      pattern: words(
        '(?:▶(?:run this command|write this file|apply these edits|stop this task|approve[^?▶]{1,60})\\?',
        '(?:(?!▶(?:run|write|apply|stop|approve))[^]){0,3000}?)?',
        // in a small pane they are cut short
        '(?:approve once|1[.)] a[a-z]*\\.{3})[^]{0,120}?(?:approve for this session|reject|3[.)] r)',
      ),
      options: [
        { label: '允许一次', key: '1' },
        { label: '本会话允许', key: '2' },
        { label: '拒绝', key: '3' },
      ],
      begins: /^\s*▶ ?(?:(?:Run|Write|Stop) this |Apply these |Approve )/,
    },
  ],
  // a scroll bar, where a low pane has room for a part of the command
  folded: /┃\s*$/,
  sent: /^ [✨❯] /,
  message: /^ (?:● | {2}(?=Interrupted by user|Error: (?:\[|LLM not set|Failed to start)))/,
  afterMessage: /^ {3}(?:Approved|Rejected): /,
  stopped: /^ {3}Interrupted by user/,
  // its user may have said what to do instead, and have allowed other commands
  refused: /(?:^|\n)(?: ✗ .*| {3}.* · interrupted)(?:\n(?! [✨❯✗] | ● (?!.* · )).*)*?\n {3}Rejected: (?!.*— ")/,
  failed: /^ {3}Error: (?:\[[\w.]+\] |(?=LLM not set|Failed to start))(?<reason>.*)/,
}
