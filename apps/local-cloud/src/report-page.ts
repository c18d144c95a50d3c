/*
 * Builds the day report of one unit as a single HTML string. `reportPage` puts records and rounds
 * in order of time, reduces the tasks to one entry for each id, and hands these lists to helpers
 * that each return a piece of markup. Text from the records is escaped where it enters the markup,
 * so `section` and the other helpers must get raw text only where they escape it themselves. Clock
 * times go through functions bound to the report's time zone.
 */
import { clockOf, dayOf } from './days.ts'
import { escapeHtml } from './html.ts'
import type { FileRef, ReportRecord, ReportRound, ReportTask, Unit } from './report-records.ts'

interface ReportPageContent {
  readonly records: readonly ReportRecord[]
  readonly unit: Unit
  /**
   * Compared as text with what `dayOf` returns, so both need the same form, such as `2026-03-04`.
   */
  readonly date: string
  readonly timeZone: string
}

const PICTURE = /\.(png|jpe?g|gif|webp|bmp|svg|avif|ico)$/i
const MINUTE_MS = 60 * 1000

/** One that was at work at midnight stands in the next day's report too. */
const UNFINISHED = ['aborted', 'executing', 'needs_review']

/**
 * The day report: a page that is saved and opened from disk, so it brings its style along and loads nothing. The user's
 * files aren't here: it leaves places for them, which the desktop fills.
 */
export function reportPage({ records: given, unit, date, timeZone }: ReportPageContent): string {
  // Oldest first matters for the tasks below: a Map keeps a key at its first place but with its
  // last value. A task that is executing in the first record and done in the second stands once,
  // as done, where it first appeared.
  const records = given.toSorted((a, b) => a.startedAt - b.startedAt)
  // `flatMap` makes a new array, so sorting in place leaves the records alone.
  const rounds = records.flatMap((record) => record.rounds).sort((a, b) => a.at - b.at)
  // what one terminal had to leave may have been finished in the next
  const tasks = [...new Map(records.flatMap((record) => record.tasks).map((task) => [task.id, task])).values()]
  const done = tasks.filter(({ status }) => status === 'done')
  // A task whose status is neither `done` nor in this list appears in no section.
  const unfinished = tasks.filter(({ status }) => UNFINISHED.includes(status))
  const summaries = records.map(({ summary }) => summary.trim()).filter(Boolean)
  // Without records the folder stands in for the project's name.
  const project = records[0]?.project ?? unit.cwd
  const clock = (time: number) => clockOf(time, timeZone)
  /** Work over midnight belongs to the day on which it ended. */
  const moment = (time: number) => {
    // In the report of 2026-03-04, a time on the evening before reads `03-03 23:50`, and one on
    // the day itself just `09:00`.
    const day = dayOf(time, timeZone)
    return day === date ? clock(time) : `${day.slice(5)} ${clock(time)}`
  }
  // An empty list gives 0 instead of a section, and the filter on `sections` takes it out.
  const taskSection = (title: string, listed: readonly ReportTask[]) =>
    listed.length && section(`${title} <span class="count">${listed.length}</span>`, taskList(listed, rounds, moment))
  // A bare date is parsed as midnight UTC, so it must be formatted in UTC too: in a zone west of
  // it, the weekday would be that of the day before.
  const weekday = new Date(date).toLocaleDateString('zh-CN', { weekday: 'long', timeZone: 'UTC' })
  const sections = [
    summaries.length && section('小结', summaries.map((text) => `<p class="prose">${paragraphs(text)}</p>`).join('')),
    rounds.length && section('活跃时段', hourChart(rounds, clock)),
    taskSection('没有完成的任务', unfinished),
    taskSection('完成的任务', done),
    rounds.length && section(`对话 <span class="count">${rounds.length}</span>`, roundList(rounds, clock)),
  ]
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(project)} · 编程日报 ${escapeHtml(date)}</title>
<style>${STYLE}</style>
</head>
<body>
<article>
<header><p class="hint">编程日报 · ${escapeHtml(date)} ${weekday}</p><h1>${escapeHtml(project)}</h1>
<p class="hint">${unit.cliCmd && `<code class="badge">${escapeHtml(unit.cliCmd)}</code> `}<code>${escapeHtml(unit.cwd)}</code></p></header>
${figures(records, rounds)}
${sections.filter(Boolean).join('\n')}
<footer class="hint">Pelora · 最后生成 ${clock(Date.now())}</footer>
</article>
</body>
</html>`
}

/**
 * Both arguments go in as markup; callers escape whatever comes from a record.
 */
function section(title: string, content: string): string {
  return `<section><h2>${title}</h2>${content}</section>`
}

function figures(records: readonly ReportRecord[], rounds: readonly ReportRound[]): string {
  // Rounded after adding up: two records of 40 seconds make 1 minute, where rounding each would
  // make 2.
  const minutes = Math.round(records.reduce((total, { activeMs }) => total + activeMs, 0) / MINUTE_MS)
  // Tokens read from and written to the cache count in full. A round without figures adds nothing.
  const tokens = rounds.reduce((total, { tokens: used }) => {
    return total + (used ? used.input + used.output + (used.cacheRead ?? 0) + (used.cacheCreate ?? 0) : 0)
  }, 0)
  // 125 minutes show as 2 hours and 5 minutes, 120 as 2 hours alone, and 0 as `0` minutes, so the
  // figure is never blank.
  const hours = Math.floor(minutes / 60)
  const figure = (name: string, value: string) => `<div><dt>${name}</dt><dd>${value}</dd></div>`
  return `<dl>${figure('会话', String(records.length))}${figure('轮次', String(rounds.length))}${figure(
    '活跃时长',
    [hours && `${hours}<small>小时</small>`, (minutes % 60 || !hours) && `${minutes % 60}<small>分</small>`]
      .filter(Boolean)
      .join(''),
  )}${figure('token', tokens.toLocaleString('en'))}</dl>`
}

/** Rounds for each hour of the day. */
function hourChart(rounds: readonly ReportRound[], clock: (time: number) => string): string {
  const counts = Array.from({ length: 24 }, () => 0)
  // Relies on `clock` starting with a two-digit hour from 00 to 23, which is the index of the bar.
  for (const { at } of rounds) counts[Number(clock(at).slice(0, 2))]! += 1
  const most = Math.max(...counts)
  const bars = counts.map((count, hour) => {
    // The busiest hour gets 96 of the 100 units. With 4 rounds there, an hour with 1 is 24 high
    // and starts at y 76. `most` is at least 1, as the chart is drawn only when there are rounds.
    const height = (count / most) * 96
    return count
      ? `<rect x="${hour * 10 + 1.5}" y="${100 - height}" width="7" height="${height}"><title>${hour}时：${count} 轮</title></rect>`
      : ''
  })
  // The half hour puts a label under the middle of its bar: hour 6 stands at 6.5/24, about 27%,
  // and its bar is centred on 65 of 240.
  const hours = [0, 6, 12, 18, 23].map((hour) => `<span style="left:${((hour + 0.5) / 24) * 100}%">${hour}时</span>`)
  return `<div class="chart"><svg viewBox="0 0 240 100" preserveAspectRatio="none" role="img" aria-label="每小时的轮次，最多 ${most}">${bars.join('')}<path d="M0 99.5H240"/></svg><p class="hint">${hours.join('')}</p></div>`
}

function taskList(
  tasks: readonly ReportTask[],
  rounds: readonly ReportRound[],
  moment: (time: number) => string,
): string {
  const items = tasks.map((task) => {
    const count = rounds.filter(({ taskId }) => taskId === task.id).length
    const { startedAt, finishedAt } = task
    // A fact that isn't known leaves undefined, 0 or false here, which is filtered out before the
    // dots are set between the rest. A task without a start shows neither times nor duration.
    const facts = [
      startedAt && (finishedAt ? `${moment(startedAt)} – ${moment(finishedAt)}` : `${moment(startedAt)} 开始`),
      startedAt && finishedAt && durationText(finishedAt - startedAt),
      count && `${count} 轮`,
      task.status !== 'done' && (task.status === 'aborted' ? '已中止' : '当天没有结束'),
    ]
    // With `||`, an empty detail falls back to the short result as well.
    const result = task.resultDetail || task.result
    return `<li><h3>${escapeHtml(task.title)}</h3><p class="hint">${facts.filter(Boolean).join(' · ')}</p>${taskText(task)}${
      result ? `<p class="prose">${paragraphs(result)}</p>` : ''
    }</li>`
  })
  return `<ol>${items.join('')}</ol>`
}

function durationText(ms: number): string {
  // Anything short counts as one minute: 20 seconds give 1, not 0. From 60 on it is split, so 125
  // becomes 2 hours and 5 minutes.
  const minutes = Math.max(1, Math.round(ms / MINUTE_MS))
  if (minutes < 60) return `${minutes} 分钟`
  return `${Math.floor(minutes / 60)} 小时${minutes % 60 ? ` ${minutes % 60} 分` : ''}`
}

/** The wording of a task with its pictures where they stood; all other files below it. */
function taskText({ title, detail, attachments = [], imageAnchors = [] }: ReportTask): string {
  const anchors = [...imageAnchors].sort((a, b) => a.at - b.at)
  const pieces: string[] = []
  // `from` is where the text not yet written begins. With pictures at 4 and 4 in a text of 10
  // characters, the pieces are 0 to 4, both pictures with an empty piece between them, and then 4
  // to 10.
  let from = 0
  for (const anchor of anchors) {
    pieces.push(textPiece(detail.slice(from, anchor.at), title), filePlace(anchor))
    from = Math.max(from, anchor.at)
  }
  pieces.push(textPiece(detail.slice(from), title))
  // A file with a URL is matched by that alone, since two files may share a name; without one, the
  // name decides.
  const isAnchored = (file: FileRef) =>
    anchors.some(({ name, fileUrl }) => (file.fileUrl ? fileUrl === file.fileUrl : name === file.name))
  const files = attachments.filter((file) => !isAnchored(file)).map(filePlace)
  return pieces.join('') + (files.length ? `<div class="files">${files.join('')}</div>` : '')
}

/** Most tasks are called what they say: that stands above. */
function textPiece(text: string, title: string): string {
  // Blank pieces are dropped too. When a picture splits the wording, its parts differ from the
  // title and are shown.
  return text.trim() && text.trim() !== title ? `<p class="prose said">${paragraphs(text)}</p>` : ''
}

function filePlace({ name, fileUrl = '', filePath = '' }: FileRef): string {
  // The image gets no `src`: where the file lies is only noted in these attributes, so opening the
  // page fetches nothing.
  const place = `data-local-path="${escapeHtml(filePath)}" data-file-url="${escapeHtml(fileUrl)}"`
  // The ending of the name decides: `a.PNG` gets a picture's place, `notes.txt` a link.
  return PICTURE.test(name)
    ? `<figure class="rp-att-img" ${place}><img alt="${escapeHtml(name)}" data-placeholder="1"></figure>`
    : `<a class="rp-att-file" href="#" ${place}>${escapeHtml(name)}</a>`
}

function roundList(rounds: readonly ReportRound[], clock: (time: number) => string): string {
  const items = rounds.map(({ at, question, requirement, summary }) => {
    // A round with neither requirement nor question is headed by its summary, which is then not
    // repeated below.
    const asked = requirement || question
    return `<li><h3><span class="hint">${clock(at)}</span> ${escapeHtml(asked || summary)}</h3>${
      asked && summary ? `<p class="prose">${paragraphs(summary)}</p>` : ''
    }</li>`
  })
  return `<ol>${items.join('')}</ol>`
}

function paragraphs(text: string): string {
  // Escaping comes first; the other way round, the line breaks themselves would be shown as text.
  return escapeHtml(text.trim()).replaceAll('\n', '<br>')
}

/**
 * Part of every page, so it may not refer to other files. The numbers before list items come from
 * the counter, which each `ol` sets back, so tasks and rounds are counted from 1 in each list. The
 * colours follow the reader's light or dark setting through `light-dark`, which needs the
 * `color-scheme` line.
 */
const STYLE = `
  :root {
    color-scheme: light dark;
    --bg: light-dark(#fff, #10141c); --line: light-dark(rgb(0 0 0 / .09), rgb(255 255 255 / .1));
    --text: light-dark(#1b1d23, #e4e9f2); --text-2: light-dark(#5b616c, #9aa5b8); --accent: light-dark(#2563eb, #5fb3ff);
  }
  body { margin: 0; background: var(--bg); color: var(--text); font: 14px/24px "Inter", "Segoe UI", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif; text-autospace: normal; }
  article { max-width: 720px; margin: 0 auto; padding: 48px 24px; }
  h1 { margin: 4px 0; font-size: 28px; line-height: 36px; } h2 { margin: 36px 0 8px; font-size: 14px; } h3 { margin: 0; font-size: 14px; }
  p { margin: 0; overflow-wrap: anywhere; } code { font: 12px/20px ui-monospace, "Cascadia Mono", "SF Mono", "DejaVu Sans Mono", monospace; }
  .badge { padding: 1px 5px; border: 1px solid var(--line); border-radius: 4px; } .hint, .count { color: var(--text-2); font-size: 12px; font-weight: 400; font-variant-numeric: tabular-nums; }
  dl { display: grid; grid-template-columns: repeat(4, 1fr); margin: 24px 0 0; border: 1px solid var(--line); border-radius: 10px; } dl > div { padding: 12px 16px; } dl > div + div { border-left: 1px solid var(--line); }
  dt { color: var(--text-2); font-size: 12px; } dd { margin: 0; font-size: 22px; line-height: 32px; font-weight: 600; font-variant-numeric: tabular-nums; } small { margin: 0 4px; font-size: 12px; font-weight: 400; }
  ol { margin: 0; padding: 0; list-style: none; counter-reset: n; } li { position: relative; padding: 14px 0 14px 32px; counter-increment: n; break-inside: avoid; } li + li { border-top: 1px solid var(--line); }
  li::before { content: counter(n); position: absolute; left: 0; color: var(--text-2); font-size: 12px; } .said { color: var(--text-2); }
  .chart svg { display: block; width: 100%; height: 96px; } rect { fill: var(--accent); } .chart path { stroke: var(--line); vector-effect: non-scaling-stroke; }
  .chart p { position: relative; height: 20px; } .chart span { position: absolute; transform: translateX(-50%); white-space: nowrap; }
  .files { display: flex; flex-wrap: wrap; gap: 8px 16px; margin-top: 8px; } .rp-att-img { width: 320px; max-width: 100%; margin: 8px 0; } .rp-att-img img { display: block; width: 100%; border-radius: 6px; box-shadow: 0 0 0 1px var(--line); }
  a { color: var(--accent); } .att-missing, .att-missing a { color: var(--text-2); text-decoration: none; } .rp-att-img.att-missing img { width: auto; box-shadow: none; } .att-missing::after { content: "（文件不在这台电脑上）"; font-size: 12px; }
  footer { margin-top: 40px; padding-top: 12px; border-top: 1px solid var(--line); }
  @media (max-width: 560px) { dl { grid-template-columns: 1fr 1fr; } dl > div:nth-child(3) { border-left: 0; } }
`
