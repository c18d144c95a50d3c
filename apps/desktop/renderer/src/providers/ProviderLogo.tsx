import type { ReactNode } from 'react'
import { type LogoMark, logoMarkOf } from './provider-logo.ts'

const DRAWINGS: Readonly<Partial<Record<NonNullable<LogoMark['kind']>, ReactNode>>> = {
  deepseek: (
    <g fill="none" stroke="currentColor" strokeWidth="1.8" strokeLinecap="round" strokeLinejoin="round">
      <path d="M3 11.5c0 5 3.8 8 8.3 8 4.2 0 7.2-2.4 8.1-6.2 1.2-.3 2.1-1.4 2.3-3.1-1.4.5-2.6.2-3.4-.7-.9-1-.9-2.2-.4-3.5-1.8.6-2.9 2-2.9 3.8-3.7-3.2-12-3.6-12 1.7Z" />
      <path d="M7.8 12.4h.01M11 19.4c.2-1.9-.5-3.4-2-4.4" />
    </g>
  ),
  kimi: <path fill="currentColor" d="M20 14.6A8.6 8.6 0 1 1 9.4 4a7 7 0 0 0 10.6 10.6Z" />,
  claude: (
    <path
      fill="none"
      stroke="currentColor"
      strokeWidth="2.6"
      strokeLinecap="round"
      d="M12 3.5v17M4.6 7.75l14.8 8.5M4.6 16.25l14.8-8.5"
    />
  ),
  gemini: (
    <path
      fill="currentColor"
      d="M12 2c.6 5.6 4.4 9.4 10 10-5.6.6-9.4 4.4-10 10-.6-5.6-4.4-9.4-10-10 5.6-.6 9.4-4.4 10-10Z"
    />
  ),
}

export function ProviderLogo({ name, baseUrl }: { readonly name: string; readonly baseUrl: string }) {
  const { kind, color, letter } = logoMarkOf(name, baseUrl)
  return (
    <span className="provider__logo" aria-hidden="true" style={{ color }}>
      {letter ?? (
        <svg aria-hidden="true" width="24" height="24" viewBox="0 0 24 24">
          {kind && DRAWINGS[kind]}
        </svg>
      )}
    </span>
  )
}
