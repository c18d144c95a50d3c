import { ENTER_OR_ESCAPE, question, RULE, type ScreenRules, SHADE, words } from '../screen.ts'

// the star stands there while it asks for no permission
const prompt = /^(\s*[>*]\s?|\s*(?=!))(.*?)\s*$/

/** What its empty box says; with the keys of Vim, how to get into the other mode. */
const HINTS = ['Type your message or @path/to/file', "Press 'i' for INSERT mode.", "Press 'Esc' for NORMAL mode."]

export const screen: ScreenRules = {
  boxes: [
    { upper: /^\s*▄{10,}/, prompt, lower: /^\s*▀{10,}/ },
    { upper: SHADE, prompt: /^( [>*] | (?=!))(.*?)\s*$/, lower: SHADE },
    // where its user wants no colour, or none behind the text
    { upper: RULE, prompt, lower: RULE },
  ],
  placeholders: HINTS.flatMap((hint) => [`> ${hint}`, `* ${hint}`]),
  // the last one takes the first one's place once a command has printed nothing for some seconds
  work: [/\(esc to cancel, \d+/, /^\s*│\s*[⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏] Waiting/, /^ ?! Shell awaiting/],
  running: /^\s*│ [⊶⊷] /,
  cursor: '●',
  questions: [
    /│\s*●\s*\d+\.\s[\s\S]*Enter to select · ↑\/↓/,
    /│\s*●\s*1\. (?:Allow once|Trust folder|Sign in)/,
    /│\s*●\s*\d\. (?:Keep|Disable) loop detection/,
    // its model is used up, overloaded or not there
    /│[\s●]*\d\. Stop\b/,
  ],
  choice: /Enterto(?:select|submit)/,
  panels: [/\(press esc to close\)|use enter to select|\(press enter to submit,/i, /│\s*●\s*\d+[.)]\s/],
  sidePanel: /^ Press q to exit/,
  prompts: [
    {
      cli: 'gemini',
      pattern: question('allow execution of|apply this change\\?', 700, '\\d[.)] allow once'),
      options: ENTER_OR_ESCAPE,
    },
    // a small pane cuts the answers short and has no room for the question
    { cli: 'gemini', pattern: words('1[.)] all[a-z]*…?2[.)] all[a-z]*…?3[.)]'), options: ENTER_OR_ESCAPE },
  ],
  folded: /\.\.\. (?:first |last )?\d+ (?:lines? )?hidden\b/,
  sent: /^ ?> \S/,
  // its advice on a failure begins like the notice that a request was cancelled
  message: /^(?:[✦✕] |ℹ (?=Request cancelled|A potential loop))/,
  afterMessage: /^ {20,}\S|^Press Ctrl\+/,
  stopped: /^ℹ (?:Request cancelled|A potential loop)/,
  refused: /(?:^|\n)│ - {2}\S/,
  // advice may follow in the next line, or in a paragraph of its own
  failed: /^✕ (?:\[API Error: )?(?<reason>[\s\S]*?)(?:\]\s*\n|\]?\s*(?:\n\s*\n|ℹ|$))/,
}
