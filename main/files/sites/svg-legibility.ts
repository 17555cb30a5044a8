import { createHash } from 'node:crypto'
import type { Drawing, DrawingWindow } from '@tesselwick/desktop/types/drawing.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { SVG_TYPE } from './fetch-icon.ts'
import type { Theme } from './icon-store.ts'

export type LegibilityServices = {
  /** The desktop's drawing windows; nothing while there is no desktop. */
  drawing: () => Drawing | undefined
  /** The theme that the app shows, where it is chosen. An SVG is not measured for another one. */
  shownTheme: () => Theme | undefined
}

/** How long an icon waits for its measure, and how long that may take. */
const MEASURE_TIMEOUT_MS = 10_000
/** What an icon stands on, as the theme's sheet draws it. */
const GROUNDS = { light: [254, 252, 251], dark: [29, 26, 24] } satisfies Record<Theme, number[]>
/** An icon with less to be seen of it looks broken. */
const MIN_DISTINCT_SHARE = 0.15
const SIDE = 64

const PAGE = '<!doctype html><meta name="color-scheme" content="light dark"><title>Icon</title>'

/**
 * Answers which part of an icon's drawn pixels stands out from the ground, from 0 to 1. Colours are told apart by their strongest
 * channel: yellow on white is as bright as its ground and yet plain to see.
 */
const MEASURE = `async (address, ground) => {
  const MIN_DRAWN = 32, MIN_APART = 48
  const icon = new Image()
  icon.src = address
  await icon.decode()
  const canvas = new OffscreenCanvas(${SIDE}, ${SIDE})
  const context = canvas.getContext('2d', { willReadFrequently: true })
  context.drawImage(icon, 0, 0, ${SIDE}, ${SIDE})
  const { data } = context.getImageData(0, 0, ${SIDE}, ${SIDE})
  let drawn = 0
  let distinct = 0
  for (let at = 0; at < data.length; at += 4) {
    const alpha = data[at + 3]
    if (alpha < MIN_DRAWN) continue
    drawn++
    const apart = Math.max(...ground.map((channel, index) => Math.abs(data[at + index] - channel)))
    if ((apart * alpha) / 255 >= MIN_APART) distinct++
  }
  return drawn && distinct / drawn
}`

/** Tells whether an SVG can be made out on a theme's ground, by drawing it. */
export function createSvgLegibility({ drawing, shownTheme }: LegibilityServices) {
  /** SVGs that took too long, by theme and content. They are not tried again in this run. */
  const tooSlow = new Set<string>()

  /** Nothing when it can't be measured now. */
  return async function isSvgLegible(svg: Uint8Array, theme: Theme): Promise<boolean | undefined> {
    const windows = drawing()
    const key = `${theme} ${createHash('sha256').update(svg).digest('hex')}`
    if (!windows || (shownTheme() ?? theme) !== theme || tooSlow.has(key)) return undefined
    const askedAt = performance.now()
    const measured = windows.withWindow(async (window) => {
      const isLate = performance.now() - askedAt >= MEASURE_TIMEOUT_MS
      if (isLate || !(await openPage(window, theme))) return undefined
      const share = await window.run(measureOf(svg, theme), MEASURE_TIMEOUT_MS).catch((error: unknown) => {
        tooSlow.add(key)
        throw error
      })
      return typeof share === 'number' && share >= MIN_DISTINCT_SHARE
    })
    // Others may hold all windows for longer.
    return withinTimeout(measured, MEASURE_TIMEOUT_MS)
  }
}

const openPage = (window: DrawingWindow, theme: Theme): Promise<boolean> =>
  window.load({
    path: '/icon.html',
    // The icon comes with the question, and gets nothing else.
    read: async (path) => (path === '/icon.html' ? { type: 'text/html', body: Buffer.from(PAGE) } : undefined),
    hasScripts: false,
    width: SIDE,
    height: SIDE,
    theme,
    withinMs: MEASURE_TIMEOUT_MS,
  })

/** What fails in the page counts as an icon that cannot be seen. */
const measureOf = (svg: Uint8Array, theme: Theme): string => {
  const address = `data:${SVG_TYPE};base64,${Buffer.from(svg).toString('base64')}`
  return `(${MEASURE})(${JSON.stringify(address)}, ${JSON.stringify(GROUNDS[theme])}).catch(() => 0)`
}
