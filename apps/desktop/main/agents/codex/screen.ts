import { RULE, type ScreenRules, SHADE, words } from '../screen.ts'

export const screen: ScreenRules = {
  boxes: [
    { upper: RULE, prompt: /^(›\s?|(?=!))(.*?)\s*$/, lower: RULE },
    // in terminals that tell their colours
    { upper: SHADE, prompt: /^(› |(?=!))(.*?)\s*$/, lower: SHADE },
  ],
  placeholders: ['› Ask Codex to do anything'],
  // the model and the folder come between them once it is ready
  early: /^(?:› .*|\s*─{10,}.*)\n {2}\? for shortcuts\s*$/,
  work: [/\besc to (?:interrupt|…|$)/],
  cursor: '›',
  questions: [
    /^\s*›\s*\d+\.\s[\s\S]*\besc to (?:interrupt|cancel)/m,
    /^\s*enter continue · esc back/m,
    /^> \d\. [\s\S]*^ +Press enter to continue/m,
    /^\s*›\s*1\. Yes/m,
    // the conversation is open elsewhere: letters are commands there
    /^ {3}r retry {3}f fork\b/m,
  ],
  choice: /entertosubmitanswer/,
  asked: /^(?:[\s\S]*\n)?\? (?<question>\S.*(?:\n {2}\S.*)*)/,
  unanswered: /\n {2}\? (?<count>\d+) questions?\b/,
  // the last one: a question beside its work, which its user has opened
  panels: [/\benter select · esc back\b/, /· esc close\s*$/m, /\^\] skip\b/],
  sidePanel: /│ esc close · |^ {2}(?:Browsing transcript · |reverse-i-search:)/,
  prompts: [
    {
      cli: 'codex',
      // the last of its entries: the command above them may list some too
      pattern: words(
        '(?:would you like to [^?]{3,80}\\?(?:(?!would you like to)[^]){0,1800}(?<!❯)\\d[.)] yes',
        // a small pane has no room for the whole question
        '|\\[… \\d+ lin[^]{0,20}1[.)] yes, proceed \\(y\\))',
      ),
      options: [
        { label: '批准', key: 'y' },
        { label: '拒绝', key: 'n' },
      ],
      begins: /^\s*Would you like to /,
    },
  ],
  folded: /\[… \d+ lin/,
  sent: /^› \S/,
  message: /^(?:• |■ (?!'\/))/,
  // what is left of its user's limit, and what still runs, ends with the command for more; the last one refuses a command
  afterMessage: /^[ ▸] Worked for |^ +└ Tip: |^ +.* · \/[a-z]+(?: to [a-z]+)?$|^■ '\//,
  stopped: /^■ Conversation interrupted/,
  // what follows behind a blank line is drawn for the user, such as what is left of his limit
  failed: /^■ (?!Conversation interrupted)(?<reason>.*(?:\n.*\S.*)*)/,
}
