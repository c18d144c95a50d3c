import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'

/** A few entries for one agent, many for another, none for the third. */
export async function addProviders(main: AppWindow): Promise<void> {
  await main.evaluate(async () => {
    const names = ['公司网关 · 主力号，团队共用额度', 'DeepSeek · 备用', '智谱 GLM', '夜间批处理（限速每分钟 20 次）']
    const save = (cli: 'claude' | 'codex', at: number) =>
      window.kelvaron.cliProviderSave({
        cli,
        name: at < names.length ? names[at] : `线路 ${at + 1}`,
        baseUrl: `https://gateway-${at + 1}.example/v1`,
        model: at === 1 ? 'large-2[1M]' : 'auto',
        apiKeyPlain: at === 2 ? undefined : `sk-${at}`,
      })
    const { id } = await save('claude', 0)
    for (let at = 1; at < 3; at++) await save('claude', at)
    for (let at = 0; at < 60; at++) await save('codex', at)
    await window.kelvaron.cliProviderActivate({ id })
  })
}

/** What the models view has beside its first tab. */
export async function shootModels(main: AppWindow, shoot: (name: string) => Promise<void>): Promise<void> {
  await main.click('[data-view="model"]')
  const steps = [
    { name: 'many', open: ['Codex'], close: false },
    { name: 'empty', open: ['Kimi Code'], close: false },
    { name: 'editor', open: ['Claude Code', '.provider [aria-label="编辑"]'], close: true },
    { name: 'settings', open: ['.titlebar__slot:not([hidden]) [aria-haspopup="dialog"]'], close: false },
    { name: 'restore', open: ['选择要恢复的 CLI…'], close: true },
  ]
  for (const { name, open, close } of steps) {
    for (const target of open) await main.click(target)
    await shoot(`model-${name}`)
    if (close) await main.press('Escape')
  }
}
