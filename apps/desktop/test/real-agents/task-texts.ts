const count = (last: number, textOf: (number: number) => string) =>
  Array.from({ length: last }, (_, index) => textOf(index + 1))

/** Tasks as people write and paste them, by what is special in each. One that has gone wrong belongs here. */
export const TASK_TEXTS: Readonly<Record<string, string>> = {
  'a list with dashes': '登录页：\n- 按钮靠右\n- 错误提示\n  - 密码太短\n  - 没有网络\n* 其它照旧',
  'a list with numbers': '1. 登录页的按钮\n2. 首页的图片\n3. 页脚\n\n4. 其它\n5. 最后写说明',
  'blank lines': '\n\n先看日志\n\n\n\n\n\n\n\n再改配置\n\n\n',
  'indented code':
    '这段会报错：\n\n    for (const item of items) {\n        if (!item) {\n            break\n        }\n    }',
  'code with tabs': '构建失败\n```make\nbuild:\n\tgo build ./...\n\t\t-o bin\n```',
  'quotes and backslashes': `把 "C:\\Users\\new" 换成 'D:\\temp\\'，\`\\d+\\n\` 不动，$HOME $(date) %s \\\\ \\`,
  'signs that are commands': '/etc/hosts 里加一行\n!important 太多了\n#123 还没修好\n@types/node 升级到 24\n? 为什么',
  emoji: `把 ✅ 换成 👍🏽，❤️ 换成 👨‍👩‍👧‍👦\n🇨🇳 🏳️‍🌈 1️⃣ ⚠️ 🧑‍💻\n${'🚀'.repeat(32)}`,
  'wide letters': '用户反馈说，在手机上打开首页以后要等很久才能看到图片；'.repeat(8),
  'a very long line': `整理：${count(400, (number) => `field_${number}`).join()}`,
  'a hundred lines': count(100, (number) => `${number}. 第 ${number} 行 of the log`).join('\n'),
  'lines from a word processor': '“标题”\u2028第一行，注意…\v第二行\u2029\u2029第三行',
  'what a shell shows': `dev@host:~/app$ npm test\n${'─'.repeat(70)}\n> app@1.0.0 test\nError: spawn ENOENT\ndev@host:~/app$ `,
  'the question of Claude Code':
    '这个弹窗要翻译：\nDo you want to proceed?\n❯ 1. Yes\n  2. No, and tell Claude what to do differently (esc)',
  'the question of Codex':
    'Would you like to run the following command?\n› 1. Yes, proceed (y)\n  2. No (esc)\nPress enter to confirm or esc to cancel',
  'the questions of Gemini and Kimi':
    '│ ● 1. Allow once\n│   2. Allow for this session\n▶ Run this command?\n▶ 1. Approve once\n  2. Approve for this session',
  'a sign of work': '一直显示\n✻ Thinking… (12s · ↑ 3k tokens · esc to interrupt)\n⠋ Working (esc to cancel, 3s)',
  'the input boxes of Claude Code and Kimi': `${'─'.repeat(20)}\n❯ 你好\n${'─'.repeat(20)}\n ╭${'─'.repeat(20)}╮\n │ > 你好             │\n ╰${'─'.repeat(20)}╯`,
  'the input boxes of Codex and Gemini': `› Ask Codex to do anything\n${'▄'.repeat(20)}\n >   Type your message or @path/to/file\n${'▀'.repeat(20)}`,
}
