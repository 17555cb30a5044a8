/*
 * Measures real icons in a browser that is found on this computer, and checks the answers for both
 * themes. The tests share one drawing room, which starts before them and stops before its folder
 * is deleted. Helpers build a new checker for each question, so what one remembers about slow
 * icons can't affect another. The last test needs no browser: its drawing fails on purpose.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { locateBrowser } from '@tesselwick/desktop/chromium/locate.ts'
import { createDrawing, type DrawingRoom } from '@tesselwick/desktop/drawing/create-drawing.ts'
import type { Drawing } from '@tesselwick/desktop/types/drawing.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Theme } from './icon-store.ts'
import { createSvgLegibility } from './svg-legibility.ts'

let folder: string
let room: DrawingRoom
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'legible-'))
  // With two windows, the twelve measurements of the first test have to wait for each other.
  room = createDrawing({ browserPath: locateBrowser(undefined), folder, hosts: [], logger: silentLogger, mostWindows: 2 })
})
afterAll(async () => {
  await room.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const svg = (content: string) => Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">${content}</svg>`)
const disc = (colour: string) => svg(`<circle cx="8" cy="8" r="7" fill="${colour}"/>`)
const isLegible = (icon: Uint8Array, theme: Theme, shown?: Theme) =>
  createSvgLegibility({ drawing: () => room.drawing, shownTheme: () => shown })(icon, theme)

/** Asks again while the computer is too busy to measure, as the app does whenever it shows the icon. */
async function measured(icon: Uint8Array, theme: Theme, shown?: Theme): Promise<boolean> {
  // Only undefined leads to another try; false is an answer. Don't call this for a theme that
  // isn't shown, because the answer would stay undefined and this would never end.
  return (await isLegible(icon, theme, shown)) ?? measured(icon, theme, shown)
}

test('icons that are checked together are each judged on their own background', async () => {
  const themed = svg('<style>path{fill:#111}@media (prefers-color-scheme:dark){path{fill:#eee}}</style><path d="M2 2h12v12H2z"/>')
  // Yellow differs from the light ground by 251 in blue, though by 3 at most in red and green.
  // Black is only 29 from the dark ground, below the 48 that count. With nothing drawn the share
  // is 0, and a picture that can't be decoded also counts as 0, so both give false instead of
  // undefined.
  const cases: [name: string, icon: Uint8Array, light: boolean, dark: boolean][] = [
    ['black', disc('#000'), true, false],
    ['white', disc('#fff'), false, true],
    ['yellow', disc('#ff0'), true, true],
    ['of each theme', themed, true, true],
    ['nothing drawn', svg(''), false, false],
    ['no picture', Buffer.from('<svg'), false, false],
  ]
  const answers = await Promise.all(
    cases.map(async ([name, icon]) => [name, icon, ...(await Promise.all([measured(icon, 'light'), measured(icon, 'dark')]))]),
  )
  expect(answers).toEqual(cases)
})

test('an icon is not checked for a theme that the app does not show, or without a desktop', async () => {
  expect(await isLegible(disc('#000'), 'dark', 'light')).toBeUndefined()
  expect(await measured(disc('#000'), 'light', 'light')).toBe(true)
  expect(await createSvgLegibility({ drawing: () => undefined, shownTheme: () => undefined })(disc('#000'), 'light')).toBeUndefined()
})

test('an icon that took too long is not tried again', async () => {
  let asked = 0
  // Loading succeeds, so that the failure comes from the script: only that marks an icon as too
  // slow.
  const drawing: Drawing = {
    withWindow(work) {
      asked++
      const late = () => Promise.reject(new Error('The script took too long'))
      return work({ load: async () => true, run: late, picture: late, pdf: late, loadSaved: late })
    },
  }
  const measure = createSvgLegibility({ drawing: () => drawing, shownTheme: () => undefined })
  await expect(measure(disc('#000'), 'light')).rejects.toThrow('too long')
  // The mark belongs to theme and content together. This call therefore returns before it asks for
  // a window, while the dark theme below asks once more, which makes two.
  expect(await measure(disc('#000'), 'light')).toBeUndefined()
  await expect(measure(disc('#000'), 'dark')).rejects.toThrow('too long')
  expect(asked).toBe(2)
})
