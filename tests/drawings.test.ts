/*
 * Checks that a drawing in the app and its file on disk stay in step while both change.
 * openDrawing writes a file, opens it through Files and returns functions that read the disk again
 * on each call, so most checks are about what was saved and not about what is shown. Strokes are
 * made with real keys and mouse movements, and are counted as elements of the type diamond, which
 * neither the files at the start nor the other program contain. The tests cover simultaneous
 * writes, a killed app, damaged files, dropped files and the zoom at opening.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { keptEdits } from './app/kept-edits.ts'
import { newDesk, restartShared, sharedApp } from './app/shared-app.ts'

type Element = { id: string; type: string; x: number; y: number }
/**
 * Only a few of the fields that Excalidraw knows, like a file that another program made.
 */
const box = (id: string, x: number) => ({
  id,
  type: 'rectangle',
  x,
  y: 0,
  width: 100,
  height: 60,
  backgroundColor: '#a5d8ff',
  fillStyle: 'solid',
})

/** Opens one of the person's drawings in a tab of the app. */
async function openDrawing(text: string) {
  const { app, window } = await sharedApp()
  const desk = newDesk(app)
  const file = path.join(desk.folder, 'plan.excalidraw')
  writeFileSync(file, text)
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await window.locator(`[data-file-system-item="${desk.name}/"]`).dblclick()
  await window.locator(`[data-file-system-item="${desk.name}/plan.excalidraw"]`).dblclick()
  // The clicked point is empty canvas, so this gives the keys to the drawing without selecting
  // anything.
  await takeKeys(window)
  const elements = (): Element[] => JSON.parse(readFileSync(file, 'utf8')).elements
  return { app, file, window, elements, onDisk: () => readFileSync(file, 'utf8') }
}
/**
 * Excalidraw stacks several canvases, and the interactive one receives the pointer.
 */
const canvas = (window: Page) => window.locator('.excalidraw canvas.interactive')

/** The canvas gets the focus when it is clicked. */
const takeKeys = (window: Page) => canvas(window).click({ position: { x: 900, y: 600 } })

/** Draws a diamond, with its corner to the right of the canvas's tools. */
async function draw(window: Page, x: number, y: number) {
  // The key is pressed for every stroke, because Excalidraw returns to its selection tool after a
  // shape.
  await window.keyboard.press('d')
  await window.mouse.move(x, y)
  await window.mouse.down()
  // Moves in several steps, so that the canvas sees a drag and not a jump.
  await window.mouse.move(x + 40, y + 30, { steps: 4 })
  await window.mouse.up()
}

/** Until it is told to stop, adds an element in its own place and moves another one, every 50 ms. Prints how many there are. */
const PROGRAM = `
const { readFileSync, renameSync, writeFileSync } = require('node:fs')
const [file, ms] = process.argv.slice(1)
const until = Date.now() + Number(ms)
let count = 0
const write = () => {
  if (Date.now() > until) return console.log(count)
  const drawing = JSON.parse(readFileSync(file, 'utf8'))
  drawing.elements.find(({ id }) => id === 'moving').x = -count
  const added = { id: 'program-' + count, type: 'ellipse', x: count * 5, y: 900, width: 4, height: 4 }
  drawing.elements.splice((count * 37) % drawing.elements.length, 0, added)
  count++
  const text = JSON.stringify(drawing)
  if (count % 2) writeFileSync(file, text)
  else {
    writeFileSync(file + '.new', text)
    renameSync(file + '.new', file)
  }
  setTimeout(write, 50)
}
write()
`

test('a person draws for ten seconds while a program rewrites the file every 50 ms: nothing is lost, and undo only reverts their strokes', async () => {
  const { elements, file, onDisk, window } = await openDrawing(JSON.stringify({ elements: [box('still', 0), box('moving', 0)] }))
  // Opening and scrolling a drawing must not write to the file, not even to store the same
  // elements in another format. The comparison is therefore by text, after a pause in which a save
  // would have happened.
  const before = onDisk()
  await window.mouse.wheel(0, 10)
  await window.waitForTimeout(600)
  expect(onDisk()).toBe(before)

  // With -e there is no script path in the arguments, so the program finds the file and the
  // duration right after the path of Node. It replaces the file in two ways by turns: writing into
  // it, and renaming a new file over it.
  const program = spawn(process.execPath, ['-e', PROGRAM, file, '10000'], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void program.kill())
  // Listens before the drawing starts, since the number is printed just once and an event without
  // a listener is lost.
  const told = once(program.stdout, 'data') as Promise<[Buffer]>
  let strokes = 0
  // Strokes go in rows of ten, each in a cell of 60 by 40, larger than the shape. Stroke 23 starts
  // at x 800 and y 280. After 120 strokes the cells are used again.
  for (const until = Date.now() + 10_000; Date.now() < until; strokes++)
    await draw(window, 620 + (strokes % 10) * 60, 200 + (Math.floor(strokes / 10) % 12) * 40)
  const count = Number((await told)[0])
  const own = () => elements().filter(({ type }) => type === 'diamond').length
  await expect.poll(own, { timeout: 15_000 }).toBe(strokes)
  // The program moves its element before it counts, so after 180 writes there are 180 ellipses and
  // the last position is -179, which is 1 - 180. A missing ellipse or an older position means that
  // the app overwrote a change.
  const isWhole = () =>
    elements().filter(({ id }) => id.startsWith('program-')).length === count && elements().some(({ x }) => x === 1 - count)
  expect(isWhole()).toBe(true)

  // Selecting the new element is a separate undo step.
  for (let steps = 0; steps < strokes * 3 && own(); steps++) {
    // The loop ends as soon as no diamond is left on disk. The pause gives the app time to save,
    // and the limit of three steps per stroke keeps a broken undo from looping forever.
    await window.keyboard.press('Control+z')
    await window.waitForTimeout(60)
  }
  await expect.poll(own).toBe(0)
  // Undo has taken back the strokes, but none of what the program wrote in between.
  expect(isWhole()).toBe(true)
})

test('a drawing survives a killed app, and a damaged file is never overwritten', async () => {
  const { app, elements, file, window } = await openDrawing(JSON.stringify({ elements: [box('a', 0)] }))
  const drawn = () => elements().filter(({ type }) => type === 'diamond').length
  await draw(window, 700, 200)
  // By then, it may also be in the file.
  await expect.poll(async () => readFileSync(file, 'utf8') + (await keptEdits(window, file))).toContain('diamond')
  process.kill(app.pid, 'SIGKILL')
  const next = await restartShared()
  await canvas(next.window).waitFor()
  // The kill may come before or after the stroke reached the file. Only if it isn't there does the
  // app have to offer it from the edits it kept.
  if (!drawn()) await next.window.getByRole('button', { name: 'Put back' }).click()
  await expect.poll(drawn).toBe(1)

  const whole = readFileSync(file, 'utf8')
  // Without its end, the text is no longer valid JSON. The elements can't be read until the whole
  // text is back, so the next check compares the text.
  writeFileSync(file, whole.slice(0, -9))
  await takeKeys(next.window)
  await draw(next.window, 900, 300)
  await next.window.getByRole('button', { name: 'Try again' }).waitFor()
  expect(readFileSync(file, 'utf8')).toBe(whole.slice(0, -9))
  writeFileSync(file, whole)
  // One stroke was in the restored text. The second was made while the file was damaged and is
  // added once it can be read again.
  await expect.poll(drawn, { timeout: 10_000 }).toBe(2)

  writeFileSync(file, '{')
  await next.window.reload()
  await next.window.getByText('This drawing is incomplete').waitFor()
  writeFileSync(file, whole)
  await canvas(next.window).waitFor()
  // The drawing appears without another reload, and showing it doesn't write to the file.
  expect(readFileSync(file, 'utf8')).toBe(whole)
})

test('dropped pictures and drawings are added to the open drawing, and no page gets into it', async () => {
  const { elements, window } = await openDrawing(JSON.stringify({ elements: [box('a', 0)] }))
  // The file is made inside the page, because a File can't be passed to it from here. For the same
  // reason, name, type and text go in as one list of strings.
  const drop = (name: string, type: string, text: string) =>
    canvas(window).evaluate(
      (target, [fileName, fileType, content]) => {
        const dataTransfer = new DataTransfer()
        dataTransfer.items.add(new File([content], fileName, { type: fileType }))
        target.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, clientX: 800, clientY: 400, dataTransfer }))
      },
      [name, type, text] as const,
    )
  const types = () =>
    elements()
      .map(({ type }) => type)
      .join()
  const page = { ...box('page', 0), type: 'iframe', customData: { generationData: { status: 'done', html: '<form><input></form>' } } }
  const other = JSON.stringify({ type: 'excalidraw', version: 2, elements: [{ ...box('b', 0), type: 'ellipse' }, page] })
  // The picture carries a whole drawing in its comments, in the way Excalidraw embeds one in an
  // exported SVG. It has to arrive as a single image and must not be unpacked into its elements.
  const hidden = `<!-- payload-type:application/vnd.excalidraw+json --><!-- payload-version:2 --><!-- payload-start -->${btoa(other)}<!-- payload-end -->`
  await drop(
    'plan.svg',
    'image/svg+xml',
    `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40">${hidden}<path d="M0 0h40v40z"/></svg>`,
  )
  await expect.poll(types).toBe('rectangle,image')
  // This file has an ellipse and an iframe, and only the ellipse may be added.
  await drop('other.excalidraw', '', other)
  await expect.poll(types).toBe('rectangle,image,ellipse')
  expect(await window.locator('.excalidraw iframe').count()).toBe(0)
})

test('a wide drawing opens whole, as large as fits', async () => {
  const { window } = await openDrawing(JSON.stringify({ elements: [box('left', 0), box('right', 4000)] }))
  const zoom = async () => parseInt((await window.locator('.reset-zoom-button').textContent()) ?? '')
  // Also waits for the zoom to be set on opening. While the button has no text, the result is NaN,
  // which isn't less than 30 either.
  await expect.poll(zoom).toBeLessThan(30)
  const width = await window.locator('.excalidraw').evaluate((canvas) => canvas.clientWidth)
  // The boxes start 4000 apart. At a zoom of 25% that is 1000 pixels, or 0.83 of a canvas 1200
  // wide. The limit above would also hold for a drawing shown far too small, which this rules out.
  expect((((await zoom()) / 100) * 4000) / width).toBeGreaterThan(0.7)
})
