/*
 * Pins down how untrusted look values are read: frost levels, picture references, partial changes
 * and the style text built from a picture. The cases mostly cover malformed input, which must end
 * in a fallback and not in an exception.
 */
import { describe, expect, it } from 'vitest'
import { clampFrost, DEFAULT_THEME_SETTINGS, isValidBgImage, mergeThemePatch, pictureStyle } from './themes.ts'

describe('clampFrost', () => {
  // Unreadable or empty input gives 100, the full veil, while a real 0 stays 0. Numbers are
  // rounded, then held within 0 to 100.
  it.each([
    ['55', 55],
    [' 30 ', 30],
    [150, 100],
    ['-5', 0],
    [55.5, 56],
    ['abc', 100],
    [Number.NaN, 100],
    ['', 100],
    [null, 100],
    [0, 0],
  ])('reads %j as %i', (value, level) => expect(clampFrost(value)).toBe(level))
})

describe('isValidBgImage', () => {
  // The name after `./wallpapers/` may hold no slash, which rules out subfolders and `..` steps;
  // `$` without the `m` flag also refuses a trailing line break.
  it.each([
    ['./wallpapers/bg-01.jpg', true],
    ['data:image/jpeg;base64,AAAA', true],
    ['./wallpapers/mine/bg.jpg', false],
    ['./wallpapers/../secret.png', false],
    ['./wallpapers/bg.jpg\n', false],
    ['https://example.org/a.jpg', false],
    ['data:text/html,x', false],
    ['', false],
    [null, false],
  ])('%j: %s', (value, valid) => expect(isValidBgImage(value)).toBe(valid))
})

describe('mergeThemePatch', () => {
  const now = { themeId: 'paper', bgImage: './wallpapers/bg-02.jpg', bgFrost: 80 }

  // Invalid parts differ: an unknown theme keeps the current one, but an invalid picture clears it
  // to null.
  it.each([
    [{ bgFrost: 30 }, { ...now, bgFrost: 30 }],
    [{ themeId: 'neon' }, now],
    [{ themeId: 'cyber' }, { ...now, themeId: 'cyber' }],
    [{ bgImage: null }, { ...now, bgImage: null }],
    [{ bgImage: 'https://example.org/a.jpg' }, { ...now, bgImage: null }],
    [undefined, now],
  ])('applies %j', (patch, expected) => expect(mergeThemePatch(now, patch)).toEqual(expected))

  it('starts from the usual look', () => {
    expect(mergeThemePatch(DEFAULT_THEME_SETTINGS, { bgFrost: '40' })).toEqual({
      themeId: 'dark',
      bgImage: null,
      bgFrost: 40,
    })
  })
})

it('keeps a picture reference inside its quotation marks', () => {
  expect(pictureStyle('./wallpapers/bg-03.jpg', 'file:///app/index.html#/main')).toBe(
    'url("file:///app/wallpapers/bg-03.jpg")',
  )
  // This reference has a scheme, so the base is not used; only its quotation marks become `%22`.
  expect(pictureStyle('data:image/png,"); color: red; x: url("', 'file:///app/')).toBe(
    'url("data:image/png,%22); color: red; x: url(%22")',
  )
})
