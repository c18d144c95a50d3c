/*
 * Renders the login page as one self-contained HTML string. The status picks a fragment, and a
 * fixed frame puts the inlined style and logo around it, so the browser has nothing more to fetch.
 * Only the pending state has a form; it posts `answer` as `allow` or `deny`, and the login routes
 * reply with this page again in its new state.
 */
import { escapeHtml } from './html.ts'

/** The page that the browser shows during a login. The same tab also says how it ended. */
export function loginPage(status: 'pending' | 'completed' | 'failed' | 'expired', name: string): string {
  // All four fragments are built on each call before the status picks one. The form names no
  // action, so it posts back to the address that the page came from. The name is the only outside
  // text here and must pass through escapeHtml.
  const text = {
    pending: `<h1>登录 Pelora</h1>
      <p>以 <b>${escapeHtml(name)}</b> 的身份登录这台电脑上的 Pelora</p>
      <form method="post">
        <button class="primary" name="answer" value="allow" autofocus>授权登录</button>
        <button name="answer" value="deny">取消</button>
      </form>`,
    completed: '<h1>已登录</h1><p>可以关闭此页面，回到 Pelora</p>',
    failed: '<h1>已取消登录</h1><p>需要时请在 Pelora 中重新登录</p>',
    expired: '<h1>登录链接已失效</h1><p>请回到 Pelora 重新登录</p>',
  }[status]
  // Style and logo stand inline because the content security policy sent with each reply blocks
  // external style sheets and scripts.
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>登录 Pelora</title>
<style>${STYLE}</style>
<main>${LOGO}${text}</main>
</html>`
}

/**
 * `light-dark()` takes its first colour in a light scheme and its second in a dark one, which
 * works only while `color-scheme` names both.
 */
const STYLE = `
  :root {
    color-scheme: light dark;
    --bg: light-dark(#f5f5f5, #0a0e14); --surface: light-dark(#fff, #1a1f2e);
    --line: light-dark(rgb(0 0 0 / .08), rgb(255 255 255 / .08)); --shade: light-dark(rgb(22 28 45 / .2), rgb(0 0 0 / .6));
    --text: light-dark(#1b1d23, #e4e9f2); --text-2: light-dark(#4c515b, #a9b3c4);
    --accent: light-dark(#2563eb, #5fb3ff); --on-accent: light-dark(#fff, #06121f); --fill: light-dark(rgb(20 24 34 / .065), rgb(184 206 245 / .065));
  }
  body {
    display: grid; place-items: center; min-height: 100vh; margin: 0; background: var(--bg); color: var(--text-2);
    font: 13px/20px "Inter", "Segoe UI", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif; text-autospace: normal;
  }
  main {
    box-sizing: border-box; width: 344px; padding: 36px 32px 28px; border-radius: 14px; text-align: center;
    background: var(--surface); box-shadow: 0 0 0 1px var(--line), 0 32px 80px -16px var(--shade);
  }
  svg { width: 64px; height: 64px; }
  h1 { margin: 18px 0 4px; font-size: 20px; line-height: 28px; font-weight: 600; color: var(--text); }
  p { margin: 0; }
  b { font-weight: 600; color: var(--text); }
  form { display: grid; gap: 8px; margin-top: 28px; }
  button {
    height: 36px; border: 0; border-radius: 6px; font: inherit; font-size: 14px; color: var(--text);
    background: var(--fill); cursor: pointer;
  }
  button.primary { background: var(--accent); color: var(--on-accent); font-weight: 600; }
  button:hover { filter: brightness(1.08); }
  button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
`

/**
 * The fill refers to the gradient by its id `pl`, so both must change together.
 */
const LOGO = `<svg viewBox="0 0 64 64" aria-hidden="true"><defs><linearGradient id="pl" x1="10" y1="2" x2="54" y2="62" gradientUnits="userSpaceOnUse"><stop stop-color="#6ab8ff"/><stop offset="1" stop-color="#2563eb"/></linearGradient></defs><path fill="url(#pl)" d="M32 0c22.5 0 32 9.5 32 32s-9.5 32-32 32S0 54.5 0 32 9.5 0 32 0Z"/><path stroke="#fff" stroke-width="3.2" stroke-linecap="round" d="M32 20v-6"/><circle cx="32" cy="12" r="3.4" fill="#fff"/><rect x="11" y="19" width="42" height="32" rx="12" fill="#fff"/><path d="M20.5 29l6.5 6-6.5 6" fill="none" stroke="#2563eb" stroke-width="4.8" stroke-linecap="round" stroke-linejoin="round"/><rect x="37.5" y="28" width="5.52" height="14" rx="2.76" fill="#2563eb"/></svg>`
