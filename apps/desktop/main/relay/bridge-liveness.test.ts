import { expect, test } from 'vitest'
import { BridgeLiveness } from './bridge-liveness.ts'

/** What the heartbeats at these seconds say, with a frame coming in or a registration acknowledged in between. */
function verdicts(beats: readonly number[], { inbound = [], registered = [] }: Record<string, readonly number[]> = {}) {
  const liveness = new BridgeLiveness(0)
  const events = [
    ...beats.map((at) => ({ at, kind: 'beat' })),
    ...inbound.map((at) => ({ at, kind: 'inbound' })),
    ...registered.map((at) => ({ at, kind: 'registered' })),
  ].sort((a, b) => a.at - b.at)
  const heard: string[] = []
  for (const { at, kind } of events) {
    if (kind === 'beat') heard.push(liveness.judge(at * 1000).kind)
    else liveness.inbound(at * 1000)
    if (kind === 'registered') liveness.registered(at * 1000)
  }
  return heard
}

test.each([
  [
    'silence is probed after 90 s and ended at the next beat',
    [30, 60, 90, 120, 150],
    {},
    'alive alive alive probe silent',
  ],
  [
    'anything that comes in cancels the probe',
    [120, 150, 180],
    { inbound: [130], registered: [125] },
    'probe alive alive',
  ],
  ['a probe gets its 20 s', [100, 115, 121], {}, 'probe alive silent'],
  ['a new silence gets a new probe', [100, 200], { registered: [105] }, 'probe probe'],
  ['a cloud that talks but has forgotten us', [140, 160], { inbound: [139, 159] }, 'alive unregistered'],
  ['a computer that slept for hours', [30, 9000], {}, 'alive unregistered'],
])('%s', (_case, beats, events, expected) => {
  expect(verdicts(beats, events).join(' ')).toBe(expected)
})
