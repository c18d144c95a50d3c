import { expect, test } from 'vitest'
import { renderMiniMarkdown } from './mini-markdown.ts'

const table = (head: string, ...rows: string[]) =>
  `<div class="md-table-wrap"><table class="md-table"><thead><tr>${head}</tr></thead><tbody>${rows
    .map((row) => `<tr>${row}</tr>`)
    .join('')}</tbody></table></div>`

test.each([
  ['a heading is one level deeper', '# 结果', '<h2 class="md-h">结果</h2>'],
  ['five signs are no heading', '##### x', '<p class="md-p">##### x</p>'],
  [
    'lists end when the kind changes',
    '- a\n* b\n1. c\n2、 d\n\ne',
    '<ul class="md-list"><li>a</li><li>b</li></ul>\n<ol class="md-list"><li value="1">c</li><li value="2">d</li></ol>\n<p class="md-p">e</p>',
  ],
  ['code keeps its lines', '```ts\n# a\n  <b>\n```', '<pre class="md-code"># a\n  &lt;b&gt;</pre>'],
  ['code that never ends is shown', 'a\r\n```\r\nb', '<p class="md-p">a</p>\n<pre class="md-code">b</pre>'],
  [
    'inline marks',
    'run `a && b`, **now** or *later*',
    '<p class="md-p">run <code class="md-inline-code">a &amp;&amp; b</code>, <strong>now</strong> or <em>later</em></p>',
  ],
  [
    'a list goes on behind what interrupts it',
    '1. a\n```\nb\n```\n2. c',
    '<ol class="md-list"><li value="1">a</li></ol>\n<pre class="md-code">b</pre>\n<ol class="md-list"><li value="2">c</li></ol>',
  ],
  ['a quote', '> *a*', '<blockquote class="md-quote"><em>a</em></blockquote>'],
  [
    'a table with alignment, code, an escaped bar, short and long rows',
    '| a | b |\n|:-:|--:|\n| `x|y` | 1\\|2 |\n| only | two | three |\n| one',
    `${table(
      '<th style="text-align:center">a</th><th style="text-align:right">b</th>',
      '<td style="text-align:center"><code class="md-inline-code">x|y</code></td><td style="text-align:right">1|2</td>',
      '<td style="text-align:center">only</td><td style="text-align:right">two</td>',
    )}\n<p class="md-p">| one</p>`,
  ],
  ['an unequal separator makes no table', 'a | b\n---', '<p class="md-p">a | b</p>\n<p class="md-p">---</p>'],
])('%s', (_, text, markup) => {
  expect(renderMiniMarkdown(text)).toBe(markup)
})

test.each([
  'a*b*c',
  'foo_*.ts, bar_*.ts',
  '*.ts,*.js',
  'src/**/*.ts and lib/**/*.ts',
  'src/**, lib/**',
  '2 * 3 * 4 and 2**3**4',
])('asterisks that lie around no words stay: %s', (text) => {
  expect(renderMiniMarkdown(text)).toBe(`<p class="md-p">${text}</p>`)
})

test.each([
  ['这里**重点**说明', '这里<strong>重点</strong>说明'],
  ['**✅ 完成**：**/login** 和 **.env**', '<strong>✅ 完成</strong>：<strong>/login</strong> 和 <strong>.env</strong>'],
  ['**`a*b` stays**, *（see `c*`）*', '<strong><code>a*b</code> stays</strong>, <em>（see <code>c*</code>）</em>'],
])('emphasis around words: %s', (text, markup) => {
  expect(renderMiniMarkdown(text).replaceAll(' class="md-inline-code"', '')).toBe(`<p class="md-p">${markup}</p>`)
})

test.each([
  '<img src=x onerror=alert(1)>',
  '[<script>alert(1)</script>](https://example.org/)',
  '[a](https://example.org/"onmouseover="alert(1))',
  '[a](javascript:alert(1))',
  '| <b>a</b> |\n|---|\n| <i>b</i> |',
  '```\n</pre><script>alert(1)</script>',
  '*[a](https://example.org/*"onclick="x")',
])('no markup of the text takes effect: %s', (text) => {
  const markup = renderMiniMarkdown(text)
  const elements = markup.match(/<[^>]*>/g) ?? []
  expect(elements.join('')).not.toMatch(/script|<img|<b>|<i>|onerror=|javascript:|"on/)
  expect(markup.replace(/<[^>]*>/g, '')).not.toMatch(/[<>"]/)
})
