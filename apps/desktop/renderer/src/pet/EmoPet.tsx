import { type ReactNode, useId } from 'react'
import { classNames } from '../widgets/class-names.ts'
import type { PetKind, PetMode, PetState } from './pet-rules.ts'

const INK = '#1d2536'
/** The pupils never touch the rim of the eye. */
const PUPIL_WEIGHT = 0.9
/** Of the eyes' height, while they blink. */
const BLINK_HEIGHT = 0.12

/** Where the face sits on each body, in the pet's 100-unit drawing. */
const FACES = {
  qiuqiu: { eyes: [36, 64], eyeLine: 51, mouth: 67, line: '#dfe7f5' },
  yunbao: { eyes: [38, 62], eyeLine: 55, mouth: 65, line: INK },
  liangliang: { eyes: [38.5, 61.5], eyeLine: 52, mouth: 65, line: INK },
} as const satisfies Record<PetKind, unknown>

type Face = (typeof FACES)[PetKind]

const HAPPY_MODES: readonly PetMode[] = ['pet', 'wake', 'done']

interface EmoPetProps {
  readonly kind: PetKind
  readonly state: PetState
  readonly dragging?: boolean
  readonly size?: number
}

export function EmoPet({ kind, state, dragging = false, size = 96 }: EmoPetProps) {
  const { mode, blinking } = state
  const paint = useId()
  const face = FACES[kind]
  const eyesOpen = mode !== 'sleep' && mode !== 'error'
  const blink = blinking && eyesOpen ? `translate(0 ${face.eyeLine * (1 - BLINK_HEIGHT)}) scale(1 ${BLINK_HEIGHT})` : ''
  return (
    <svg
      className={classNames('pet', `pet--${mode}`, dragging && 'is-drag')}
      width={size}
      height={size}
      viewBox="0 0 100 100"
      aria-hidden="true"
    >
      <g className="pet__body">
        <Body kind={kind} paint={paint} isHurt={mode === 'error'} />
        {kind !== 'qiuqiu' && HAPPY_MODES.includes(mode) ? <Blush face={face} /> : null}
        {kind === 'liangliang' && eyesOpen ? <Glasses face={face} /> : null}
        <g transform={blink || undefined}>
          <Eyes kind={kind} face={face} state={state} />
        </g>
        <path {...stroke(face)} d={mouthOf(mode, face.mouth)} />
      </g>
      {mode === 'work' || mode === 'thinking' ? <Dots /> : null}
      {mode === 'sleep' ? <Zs /> : null}
      {mode === 'done' ? <Confetti /> : null}
    </svg>
  )
}

function Body({ kind, paint, isHurt }: { kind: PetKind; paint: string; isHurt: boolean }) {
  const fill = `url(#${paint})`
  if (kind === 'qiuqiu') {
    return (
      <>
        <radialGradient id={paint} cx="38%" cy="28%" r="80%">
          <stop stopColor={isHurt ? '#f0827a' : '#6b80a8'} />
          <stop offset=".55" stopColor={isHurt ? '#d2483f' : '#445678'} />
          <stop offset="1" stopColor={isHurt ? '#a8322b' : '#2c3a56'} />
        </radialGradient>
        <path
          fill={fill}
          d="M47 17c-2-5-6-8-10-8 2 3 2 6 1 9C22 22 12 35 12 52c0 21 17 36 38 36s38-15 38-36c0-16-10-29-24-34 0-3 2-6 5-8-6-1-10 2-12 7Z"
        />
        <path fill="#fff" opacity=".16" d="M27 31c5-6 12-9 19-9-8 4-14 9-17 17-2 3-5-3-2-8Z" />
      </>
    )
  }
  if (kind === 'yunbao') {
    return (
      <>
        <linearGradient id={paint} x1="0" y1="0" x2="0" y2="1">
          <stop stopColor={isHurt ? '#ffc9c4' : '#f2f8ff'} />
          <stop offset="1" stopColor={isHurt ? '#f08a82' : '#a9cdf3'} />
        </linearGradient>
        <path
          fill={fill}
          d="M27 83C15 83 6 75 6 64c0-9 6-16 14-18 0-1 0-3 .3-4C22 28 34 19 47 20c10 .5 18 6 22 14 14-1 25 9 25 23 0 15-11 26-26 26Z"
        />
        <path fill="#fff" opacity=".7" d="M29 40c2-7 8-11 14-12-6 4-9 8-10 14-1 3-5 2-4-2Z" />
      </>
    )
  }
  return (
    <>
      <linearGradient id={paint} x1="0" y1="0" x2="0" y2="1">
        <stop stopColor={isHurt ? '#ff9d8f' : '#ffe08a'} />
        <stop offset="1" stopColor={isHurt ? '#dd5247' : '#f5ae2e'} />
      </linearGradient>
      <path
        fill={fill}
        stroke={fill}
        strokeWidth="16"
        strokeLinejoin="round"
        d="M50 17L63.8 35L85.2 42.6L72.3 61.3L71.7 83.9L50 77.5L28.3 83.9L27.7 61.3L14.8 42.6L36.2 35Z"
      />
      <path fill="#fff" opacity=".45" d="M42 25c1-5 4-9 7-10 1 3 0 6-1 9-2 5-7 5-6 1Z" />
    </>
  )
}

function Eyes({ kind, face, state }: { kind: PetKind; face: Face; state: PetState }): ReactNode {
  const { eyeLine: y } = face
  const pair = (draw: (x: number, side: number) => ReactNode) => (
    <>
      {draw(face.eyes[0], -1)}
      {draw(face.eyes[1], 1)}
    </>
  )
  if (state.mode === 'sleep') return pair((x) => <path {...stroke(face)} d={`M${x - 6} ${y}q6 5 12 0`} />)
  if (state.mode === 'error') {
    return pair((x) => <path {...stroke(face)} d={`M${x - 4} ${y - 4}l8 8M${x + 4} ${y - 4}l-8 8`} />)
  }
  if (kind !== 'qiuqiu') {
    return pair((x) => (
      <>
        <ellipse cx={x} cy={y} rx="3.3" ry="4.2" fill={INK} />
        <circle cx={x + 1.1} cy={y - 1.5} r="1.2" fill="#fff" />
      </>
    ))
  }
  const weight = state.mode === 'pet' ? PUPIL_WEIGHT : 0
  const lookX = state.pupilX * weight
  const lookY = state.pupilY * weight
  return pair((x, side) => (
    <>
      <ellipse cx={x} cy={y} rx="8.5" ry="10.5" fill="#f6f9ff" transform={`rotate(${side * -16} ${x} ${y})`} />
      <circle cx={x + lookX} cy={y + 1 + lookY} r="4.6" fill={INK} />
      <circle cx={x + 1.6 + lookX} cy={y - 1 + lookY} r="1.4" fill="#fff" />
    </>
  ))
}

function mouthOf(mode: PetMode, y: number): string {
  switch (mode) {
    case 'sleep':
      return `M47 ${y}q3 2 6 0`
    case 'work':
    case 'thinking':
      return `M46 ${y}h8`
    case 'done':
      return `M42 ${y - 2}q8 9 16 0`
    case 'wake':
      return `M43 ${y - 1}q7 7 14 0`
    case 'error':
      return `M43 ${y}l3.5-3 3.5 3 3.5-3 3.5 3`
    default:
      return `M46 ${y - 1}q4 3.5 8 0`
  }
}

function Blush({ face }: { face: Face }) {
  const y = face.eyeLine + 8
  return (
    <g className="pet__blush" fill="#ff8fa3">
      <ellipse cx={face.eyes[0] - 9} cy={y} rx="4.5" ry="2.6" />
      <ellipse cx={face.eyes[1] + 9} cy={y} rx="4.5" ry="2.6" />
    </g>
  )
}

function Glasses({ face }: { face: Face }) {
  const y = face.eyeLine
  return (
    <g fill="#fff" fillOpacity=".28" stroke="#7a4a12" strokeWidth="2">
      <circle cx={face.eyes[0]} cy={y} r="8.2" />
      <circle cx={face.eyes[1]} cy={y} r="8.2" />
      <path fill="none" d={`M47.7 ${y - 1}q2.3-1.8 4.6 0`} />
    </g>
  )
}

function Dots() {
  return (
    <g className="pet__dots" fill="#f5b84b">
      {[41, 50, 59].map((x) => (
        <circle key={x} cx={x} cy="7" r="2.8" />
      ))}
    </g>
  )
}

function Zs() {
  return (
    <g className="pet__z" fill="none" stroke="#8fb8ea" strokeWidth="2.4" strokeLinecap="round" strokeLinejoin="round">
      <path d="M77 21h7l-7 8h7" />
      <path d="M88 8h5l-5 6h5" />
    </g>
  )
}

const CONFETTI = [
  ['#5fb3ff', 14, 20, 20],
  ['#f5b84b', 30, 7, -30],
  ['#ff8fa3', 70, 6, 40],
  ['#4cc38a', 88, 20, -15],
  ['#d39bff', 6, 42, 60],
  ['#f5b84b', 94, 42, 10],
] as const

function Confetti() {
  return (
    <g className="pet__confetti">
      {CONFETTI.map(([colour, x, y, angle]) => (
        <rect
          key={x}
          x={x - 2.5}
          y={y - 1.5}
          width="5"
          height="3"
          rx="1"
          fill={colour}
          transform={`rotate(${angle} ${x} ${y})`}
        />
      ))}
    </g>
  )
}

function stroke(face: Face) {
  return {
    fill: 'none',
    stroke: face.line,
    strokeWidth: 2.6,
    strokeLinecap: 'round',
    strokeLinejoin: 'round',
  } as const
}
