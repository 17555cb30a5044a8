/*
 * Drives the message scroller in a real browser, through the `window.transcript` object that the
 * scenes provide. A typical test scrolls with real input, notes the first visible line, changes
 * the rows, and checks that the line is still at the same place on screen. Others check the scroll
 * mode: `follow` at the growing end, `keep` for a reader who has scrolled away, and `anchor` for a
 * sent message near the top. Changes need a wait before they are measured, either for two frames
 * or until scrolling has come to rest.
 */
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { sharedScene } from '../../../../../../tests/browser/open-scene.ts'
import type {} from './message-scroller.scenes.tsx'

/** Waits for two frames: one draws the change, and the other its effects. */
const settled = (page: Page) => page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))))

/** The scroll position, in layout pixels. */
const view = (page: Page) =>
  page.getByRole('region').evaluate((viewport) => {
    // The spacer is the blank space below the last row. It counts as 0 while hidden. These are all
    // layout sizes, which a zoomed window doesn't enlarge, so both scenes can expect the same
    // numbers.
    const spacer = viewport.querySelector<HTMLElement>('[data-message-scroller-spacer]')!
    return {
      below: Math.round(viewport.scrollHeight - viewport.clientHeight - viewport.scrollTop),
      mode: viewport.getAttribute('data-scroll-mode'),
      spacer: spacer.hidden ? 0 : spacer.offsetHeight,
    }
  })

/** The first visible line, and its position on screen. */
const firstLine = (page: Page) =>
  page.getByRole('region').evaluate((viewport) => {
    const { top } = viewport.getBoundingClientRect()
    // A line that is cut off by the top edge is skipped. Unlike the values of `view`, `top` is in
    // screen pixels, and so includes the zoom.
    const line = [...viewport.querySelectorAll('[data-line]')].find((one) => one.getBoundingClientRect().top >= top)!
    return { line: line.getAttribute('data-line')!, top: line.getBoundingClientRect().top }
  })
const topOf = (page: Page, line: string) => page.locator(`[data-line="${line}"]`).evaluate((element) => element.getBoundingClientRect().top)

/** Browsers scroll smoothly, so this waits until the position hasn't changed for a while. */
const atRest = (page: Page) =>
  page.getByRole('region').evaluate(async (viewport) => {
    // Ends after 12 frames in a row without movement. `last` begins at -1, which no scroll
    // position here equals, so the first frame never counts as still.
    for (let still = 0, last = -1; still < 12; last = viewport.scrollTop) {
      await new Promise(requestAnimationFrame)
      still = viewport.scrollTop === last ? still + 1 : 0
    }
  })

async function wheel(page: Page, deltaY: number) {
  // The browser sends wheel events to whatever is under the pointer.
  await page.getByRole('region').hover()
  await page.mouse.wheel(0, deltaY)
  await atRest(page)
}

async function stream(page: Page, id: string, lines: number) {
  for (let line = 0; line < lines; line++) {
    await page.evaluate((row) => window.transcript.grow(row, 1), id)
    if (line % 5 === 0) await settled(page)
  }
  await settled(page)
}

// The tests in this block run at both zooms. `zoom` itself is only needed where a distance on
// screen is compared with one in layout pixels.
describe.each([
  ['as it is', 'Chat', 1],
  ['zoomed by half', 'ZoomedChat', 1.5],
])('a window %s', (_, scene, zoom) => {
  test('the view follows a reply, stops when the reader scrolls up, and follows again from the end', async () => {
    const page = await sharedScene(import.meta.url, scene)
    await page.evaluate(() => window.transcript.running(true))
    await stream(page, 'a19', 30)
    expect(await view(page)).toEqual({ below: 0, mode: 'follow', spacer: 0 })

    await wheel(page, -200)
    const eye = await firstLine(page)
    // These lines arrive below the reader, so the text must not move by even a fraction of a
    // pixel.
    await stream(page, 'a19', 50)
    expect(await topOf(page, eye.line)).toBe(eye.top)

    // The reader is 200 pixels plus 50 lines of 20 pixels away from the end, far less than 5000.
    // The browser stops at the end, and arriving there is what turns following on again.
    await wheel(page, 5000)
    expect(await view(page)).toMatchObject({ below: 0, mode: 'follow' })
    await stream(page, 'a19', 20)
    expect(await view(page)).toMatchObject({ below: 0, mode: 'follow' })
  })

  test('the smallest turn of the wheel away from the end is enough', async () => {
    const page = await sharedScene(import.meta.url, scene)
    await page.evaluate(() => window.transcript.running(true))
    await stream(page, 'a19', 5)
    // Two pixels are less than a line, so a generous tolerance for being at the end would pull the
    // reader back with the next line.
    await wheel(page, -2)
    const eye = await firstLine(page)
    await stream(page, 'a19', 10)
    expect(await topOf(page, eye.line)).toBe(eye.top)
  })

  // At 0 the browser's own scroll anchoring doesn't act, so the scroller has to move the view
  // itself. At 300 there is already something above to scroll.
  test.each([0, 300])('an older page keeps the row that is being read in place, %i px from the top', async (from) => {
    const page = await sharedScene(import.meta.url, scene)
    await wheel(page, -50_000)
    await wheel(page, from)
    const eye = await firstLine(page)
    await page.evaluate(() =>
      window.transcript.rows((rows) => [
        ...Array.from({ length: 24 }, (__, index) => ({ id: `old${index}`, lines: 6, isOpener: index % 2 === 0 })),
        ...rows,
      ]),
    )
    await settled(page)
    // The correction may be off by a fraction of a pixel, because scroll positions can be rounded.
    expect(Math.abs((await topOf(page, eye.line)) - eye.top)).toBeLessThan(1)
    expect(await view(page)).toMatchObject({ mode: 'keep' })
  })

  test('a sent message moves to the top, below a part of the last turn, and the reply fills the space below it and is then followed', async () => {
    const page = await sharedScene(import.meta.url, scene)
    await page.evaluate(() => {
      // The slide must be armed before the row appears. The test after this one shows that an
      // unarmed message leaves a reader further up where they are.
      window.transcript.commands.armSlide()
      window.transcript.running(true)
      window.transcript.rows((rows) => [...rows, { id: 'sent', lines: 1, isOpener: true }])
    })
    // First wait for the slide to begin. Otherwise the count below could be 0 because it hasn't
    // started, and the position would be measured too early.
    await page.locator('[data-sliding]').waitFor()
    await expect.poll(() => page.locator('[data-sliding]').count()).toBe(0)
    // Both tops are screen positions, so their distance is divided by the zoom: 96 pixels on
    // screen at 1.5 are 64 in layout.
    const fromTop = async () =>
      ((await topOf(page, 'sent:0')) - (await page.getByRole('region').evaluate((one) => one.getBoundingClientRect().top))) / zoom
    expect(await fromTop()).toBeCloseTo(64, 0)
    const { mode, spacer } = await view(page)
    expect(mode).toBe('anchor')
    // The last message can only get near the top if there is blank space below it to scroll into.
    expect(spacer).toBeGreaterThan(200)

    await page.evaluate(() => window.transcript.rows((rows) => [...rows, { id: 'reply', lines: 1 }]))
    await stream(page, 'reply', 5)
    expect(await fromTop()).toBeCloseTo(64, 0)
    // The reply now has 6 lines of 20 pixels. These 120 pixels come out of the spacer, so the
    // total height stays the same and the sent message doesn't move.
    expect((await view(page)).spacer).toBeLessThan(spacer - 100)
    // Another 30 lines take 600 pixels, more than the spacer has left. Once it is used up, the
    // view follows the end.
    await stream(page, 'reply', 30)
    expect(await view(page)).toEqual({ below: 0, mode: 'follow', spacer: 0 })
  })

  test('a reader further up stays there if a message arrives from elsewhere, and moves to one of their own', async () => {
    const page = await sharedScene(import.meta.url, scene)
    await wheel(page, -700)
    const eye = await firstLine(page)
    const send = (id: string) =>
      page.evaluate((sent) => window.transcript.rows((rows) => [...rows, { id: sent, lines: 1, isOpener: true }]), id)
    // Sent without `armSlide`, as a message from another window would be.
    await send('theirs')
    await settled(page)
    await page.evaluate(() => window.transcript.rows((rows) => [...rows, { id: 'reply', lines: 40 }]))
    await settled(page)
    expect(await topOf(page, eye.line)).toBe(eye.top)

    // The stored message replaces the sent text, even if the reader has scrolled up again.
    await page.evaluate(() => window.transcript.commands.armSlide())
    await send('mine')
    await expect.poll(() => view(page)).toMatchObject({ mode: 'anchor' })
    await expect.poll(() => page.locator('[data-sliding]').count()).toBe(0)
    await wheel(page, -700)
    const back = await firstLine(page)
    // Swaps the last row for one with a new id. To the scroller this is an opener it hasn't seen,
    // but as nothing was armed again, the reader must not be taken to it.
    await page.evaluate(() => window.transcript.rows((rows) => [...rows.slice(0, -1), { id: 'stored', lines: 1, isOpener: true }]))
    await settled(page)
    expect(await topOf(page, back.line)).toBe(back.top)
  })

  test('pictures that load late do not move the text', async () => {
    const page = await sharedScene(import.meta.url, scene)
    const load = (height: string) =>
      page.evaluate((value) => {
        // Sets the height of every picture at once, above and below the reader. An empty value
        // removes the inline height, which makes the pictures unloaded again.
        for (const picture of document.querySelectorAll<HTMLElement>('[data-picture]')) picture.style.height = value
      }, height)
    await page.evaluate(() => window.transcript.rows((rows) => rows.map((one) => ({ ...one, pictures: 1 }))))
    await wheel(page, -1100)
    const eye = await firstLine(page)
    await load('180px')
    await settled(page)
    expect(Math.abs((await topOf(page, eye.line)) - eye.top)).toBeLessThan(1)

    // At the end, long after the view arrived there.
    await load('')
    await wheel(page, 50_000)
    await page.waitForTimeout(500)
    await load('180px')
    await settled(page)
    expect(await view(page)).toMatchObject({ below: 0 })
  })

  test('a held row does not move while rows above it fold and open', async () => {
    const page = await sharedScene(import.meta.url, scene)
    await wheel(page, -400)
    const eye = await firstLine(page)
    // Line names have the form `a15:3`, so the part before the colon is the row to hold.
    await page.evaluate((id) => window.transcript.hold(id), eye.line.split(':')[0])
    await settled(page)
    // The rows get 140 pixels shorter each, then 600 taller, then 400 shorter. This covers both
    // directions, and a fold that follows an opening.
    for (const lines of [-7, 30, -20]) {
      await page.evaluate((count) => {
        for (const id of ['a10', 'a11', 'a12']) window.transcript.grow(id, count)
      }, lines)
      await settled(page)
      expect(Math.abs((await topOf(page, eye.line)) - eye.top)).toBeLessThan(1)
    }
  })
})

// In a short chat, rows that fold above the held one can't be made up for by scrolling, since the
// scroll position can't go below 0. The scroller puts a top margin on the log instead: 7 lines of
// 20 pixels make 140. The margin may go once the row is released and a new message moves the old
// rows out of view.
test('a held row does not move even if there is nothing to scroll above it, and the space left there is removed out of sight', async () => {
  const page = await sharedScene(import.meta.url, 'NewChat')
  const space = () => page.getByRole('log').evaluate((log) => parseFloat(getComputedStyle(log).marginTop))
  await page.evaluate(() => window.transcript.rows((rows) => [...rows, { id: 'steps', lines: 8 }, { id: 'answer', lines: 2 }]))
  await page.evaluate(() => window.transcript.hold('answer'))
  await settled(page)
  const top = await topOf(page, 'answer:0')
  await page.evaluate(() => window.transcript.grow('steps', -7))
  await settled(page)
  expect([await topOf(page, 'answer:0'), await space()]).toEqual([top, 140])
  await page.evaluate(() => {
    window.transcript.hold(undefined)
    window.transcript.rows((rows) => [...rows, { id: 'sent', lines: 1, isOpener: true }])
  })
  await settled(page)
  await expect.poll(space).toBeLessThan(1)
})

test('the space that folded work leaves above a short chat stays until the reader scrolls', async () => {
  const page = await sharedScene(import.meta.url, 'NewChat')
  const top = await topOf(page, 'q:0')
  await page.evaluate(() => window.transcript.rows((rows) => [...rows, { id: 'steps', lines: 8 }, { id: 'answer', lines: 2 }]))
  await page.evaluate(() => {
    window.transcript.running(true)
    window.transcript.hold('answer')
  })
  await settled(page)
  await page.evaluate(() => window.transcript.grow('steps', -7))
  await settled(page)
  // The answer is held in place, so the question above the folded steps is what moves, down by
  // their 140 pixels.
  expect(await topOf(page, 'q:0')).toBe(top + 140)
  await page.evaluate(() => {
    window.transcript.hold(undefined)
    window.transcript.running(false)
  })
  // Long enough to show that neither the release nor the end of the reply removes the space after
  // a delay. Only the wheel below does.
  await page.waitForTimeout(2500)
  expect(await topOf(page, 'q:0')).toBe(top + 140)
  await wheel(page, 100)
  await expect.poll(() => topOf(page, 'q:0')).toBe(top)
})

test('a reader above the folding work keeps their line, not the position of the answer', async () => {
  const page = await sharedScene(import.meta.url, 'Chat')
  await wheel(page, -300)
  const eye = await firstLine(page)
  // The held answer is below the reader's line here. Keeping it in place while `q19` changes would
  // push the reader's line up or down by 120 pixels, so the visible line has to win.
  await page.evaluate(() => window.transcript.hold('a19'))
  await settled(page)
  for (const lines of [6, -6]) {
    await page.evaluate((count) => window.transcript.grow('q19', count), lines)
    await settled(page)
    expect(await topOf(page, eye.line)).toBe(eye.top)
  }
})

test('the end stays visible when the view becomes lower, and so does the row to which a reader has scrolled up', async () => {
  const page = await sharedScene(import.meta.url, 'ZoomedChat')
  const resize = async (height: number) => {
    await page.evaluate((to) => {
      document.querySelector<HTMLElement>('[data-slot=message-scroller]')!.style.height = `${to}px`
    }, height)
    await settled(page)
  }
  // A transcript that has just opened follows its end anyway.
  await page.waitForTimeout(1000)
  await resize(250)
  expect(await view(page)).toMatchObject({ below: 0, mode: 'follow' })
  await wheel(page, -300)
  const eye = await firstLine(page)
  await resize(150)
  expect(await topOf(page, eye.line)).toBe(eye.top)
})

// When content gets shorter or the view higher, the browser lowers a scroll position that has
// become too large, and everything on screen moves down. The blank space below the reply has to
// grow by the same amount to prevent this.
test('a row held above blank space does not move down when work below it folds, or the view becomes higher again', async () => {
  const page = await sharedScene(import.meta.url, 'ZoomedChat')
  const resize = (height: number) =>
    page.evaluate((to) => {
      document.querySelector<HTMLElement>('[data-slot=message-scroller]')!.style.height = `${to}px`
    }, height)
  await page.evaluate(() =>
    window.transcript.rows((rows) => [...rows, { id: 'sent', lines: 1, isOpener: true }, { id: 'reply', lines: 8 }]),
  )
  await settled(page)
  await page.evaluate(() => window.transcript.commands.releaseAutoScroll())
  const top = await topOf(page, 'sent:0')
  const fold = () =>
    page.evaluate(async () => {
      const reply = document.querySelector('[data-message-id=reply]')!
      // The 8 lines of the reply are 160 pixels high and the 3 that remain are 60, so the
      // animation ends at the height that the row then really gets. The animation keeps no height
      // after it finishes, which is why the row shrinks right afterwards.
      await reply.animate({ height: ['160px', '60px'] }, 300).finished
      window.transcript.grow('reply', -5)
    })
  for (const change of [fold, () => resize(300), () => resize(400)]) {
    await change()
    await settled(page)
    expect(Math.abs((await topOf(page, 'sent:0')) - top)).toBeLessThan(1)
  }
})

// With -12, the pointer moves up 60 pixels in 5 steps, or 3 lines. On the text it starts and ends
// within a line and so touches 4. Meanwhile 12 lines arrive, and if the view followed them, the
// text would run along under the pointer and the selection would be larger.
test.each([
  ['on the text', 20, 4],
  // From one line's beginning to another's.
  ['in the margin', 2, 3],
])('text can be selected %s while a reply arrives, and a simple click does not stop following it', async (_, left, lines) => {
  const page = await sharedScene(import.meta.url, 'Chat')
  await page.evaluate(() => window.transcript.running(true))
  await stream(page, 'a19', 30)
  const drag = async (by: number) => {
    const { height, x, y } = (await page.getByRole('region').boundingBox())!
    await page.mouse.move(x + left, y + height / 2)
    await page.mouse.down()
    for (let step = 1; step <= 5; step++) {
      await page.mouse.move(x + left, y + height / 2 + by * step)
      await stream(page, 'a19', 2)
    }
    await page.mouse.up()
    await stream(page, 'a19', 2)
    return page.evaluate(() => getSelection()!.toString().split('\n').filter(Boolean).length)
  }
  // A click selects nothing, and the mode is read only after it. The order matters, since the drag
  // in the next line ends the following.
  expect([await drag(0), (await view(page)).mode]).toEqual([0, 'follow'])
  expect([await drag(-12), (await view(page)).mode]).toEqual([lines, 'keep'])
})

test('an interrupted animation leaves the content where it was drawn', async () => {
  const page = await sharedScene(import.meta.url, 'ZoomedChat')
  const moved = await page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    window.transcript.commands.armSlide()
    window.transcript.rows((rows) => [...rows, { id: 'sent', lines: 1, isOpener: true }])
    while (!document.querySelector('[data-sliding]')) await frame()
    const slide = document.querySelector('[role=log]')!.getAnimations()[0]
    // Pausing the slide at a fixed time makes the two measurements comparable. Both are taken
    // without a frame between them, so any difference comes from the interruption alone.
    slide.pause()
    slide.currentTime = 100
    const top = () => document.querySelector('[data-line="sent:0"]')!.getBoundingClientRect().top
    const before = top()
    window.transcript.commands.releaseAutoScroll()
    return { by: top() - before, isSliding: document.querySelector('[data-sliding]') !== null }
  })
  expect(Math.abs(moved.by)).toBeLessThan(1)
  expect(moved.isSliding).toBe(false)
})

test.each([
  ['however fast the reply grows', 0],
  ['even if the window is busy when the scroll begins', 600],
])('a reader who returns to the end follows it again, %s', async (_, busyMs) => {
  const page = await sharedScene(import.meta.url, 'Chat')
  await page.evaluate(() => window.transcript.running(true))
  await wheel(page, -700)
  await page.evaluate((busyFor) => {
    // Adds a line in each of about a hundred frames, so the end keeps moving away while the reader
    // scrolls towards it.
    const grow = (frames: number) => {
      window.transcript.grow('a19', 1)
      if (frames > 0) requestAnimationFrame(() => grow(frames - 1))
    }
    grow(100)
    const work = () => {
      for (const begun = performance.now(); performance.now() - begun < busyFor;);
    }
    // Blocks the window during the first wheel event only. The listener is passive, so the browser
    // may scroll without waiting for it, and the scroller learns of the scroll late. With 0, the
    // loop ends at once.
    addEventListener('wheel', work, { once: true, passive: true })
  }, busyMs)
  // The `wheel` helper would wait for the view to rest, which it doesn't while the reply grows.
  await page.mouse.wheel(0, 50_000)
  await expect.poll(() => view(page)).toMatchObject({ below: 0, mode: 'follow' })
})

test('a short chat scrolled back to its top is still followed once it grows', async () => {
  const page = await sharedScene(import.meta.url, 'NewChat')
  await page.evaluate(() => window.transcript.running(true))
  // There is nothing to scroll yet, so this turn of the wheel doesn't take the reader away from
  // the end and must not stop the following.
  await wheel(page, -100)
  await stream(page, 'a', 40)
  expect(await view(page)).toMatchObject({ below: 0, mode: 'follow' })
})

test('a short chat dragged back to its top after a message stays there while the reply grows', async () => {
  const page = await sharedScene(import.meta.url, 'NewChat')
  await page.evaluate(() => {
    window.transcript.running(true)
    window.transcript.grow('a', 8)
  })
  await settled(page)
  await page.evaluate(() =>
    window.transcript.rows((rows) => [...rows, { id: 'sent', lines: 1, isOpener: true }, { id: 'reply', lines: 1 }]),
  )
  await settled(page)
  const scrollTop = () => page.getByRole('region').evaluate((viewport) => viewport.scrollTop)
  // Makes sure that the message has moved the view, as the drag to the top would otherwise change
  // nothing.
  expect(await scrollTop()).toBeGreaterThan(100)
  await page.getByRole('region').hover()
  await page.mouse.down()
  // A scroll position that changes while the button is down stands for a dragged scrollbar. No
  // wheel or key event announces it.
  await page.getByRole('region').evaluate((viewport) => (viewport.scrollTop = 0))
  await settled(page)
  await page.mouse.up()
  await stream(page, 'reply', 10)
  expect(await scrollTop()).toBe(0)
})

test('keys move the view like the wheel does, and a jump waits for a row that is not drawn yet', async () => {
  const page = await sharedScene(import.meta.url, 'Chat')
  await page.evaluate(() => window.transcript.running(true))
  await page.getByRole('region').focus()
  await page.keyboard.press('PageUp')
  await atRest(page)
  const eye = await firstLine(page)
  await stream(page, 'a19', 10)
  expect(await topOf(page, eye.line)).toBe(eye.top)
  await page.keyboard.press('End')
  await expect.poll(() => view(page)).toMatchObject({ below: 0, mode: 'follow' })

  await page.evaluate(() => {
    // The row doesn't exist yet when the jump is requested, so the scroller must remember the
    // request until the row is drawn.
    window.transcript.commands.scrollToMessage('old', { align: 'start', scrollMargin: 40 })
    window.transcript.rows((rows) => [{ id: 'older', lines: 10 }, { id: 'old', lines: 3 }, ...rows])
  })
  await settled(page)
  const box = await page.getByRole('region').boundingBox()
  expect((await topOf(page, 'old:0')) - (box?.y ?? 0)).toBeCloseTo(40, 0)
})

test('streaming only redraws its own row', async () => {
  const page = await sharedScene(import.meta.url, 'Chat')
  await page.evaluate(() => window.transcript.running(true))
  const before = await page.evaluate(() => ({ ...window.transcript.drawn }))
  await stream(page, 'a19', 20)
  const after = await page.evaluate(() => window.transcript.drawn)
  // `drawn` is kept by row id. An entry that differs afterwards belongs to a row that was drawn
  // again, and only the growing one may be.
  expect(Object.keys(after).filter((id) => after[id] !== before[id])).toEqual(['a19'])
})

test('a chat with one long turn opens at its end, even if it was slow to load', async () => {
  const page = await sharedScene(import.meta.url, 'SlowChat')
  await page.getByText('Loading').waitFor()
  // Lets the scroller settle on the chat without its turns first, so that opening at the end can't
  // depend on the first measurement.
  await settled(page)
  await page.evaluate(() =>
    window.transcript.rows(() => [
      { id: 'q', lines: 1, isOpener: true },
      { id: 'a', lines: 60 },
    ]),
  )
  await page.getByText('a line 59').waitFor()
  await settled(page)
  expect(await view(page)).toMatchObject({ below: 0 })
})
