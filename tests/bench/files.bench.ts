// A folder with 10,000 files: how quickly it appears, and how quickly a key moves the selection.
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { runApp } from '../app/run-app.ts'
import { measure } from './measure.ts'
import { bareFrame, timeUntilShown } from './watch-window.ts'

const RUNS = 5
/**
 * Zero padding makes the order by name the same as the order by number, and the key benchmark
 * below counts on names[1] following names[0]. Every third file is text: number 0 is picture
 * 00000.txt, while 1 and 2 end in jpg.
 */
const names = Array.from({ length: 10_000 }, (_, number) => `picture ${String(number).padStart(5, '0')}.${number % 3 ? 'jpg' : 'txt'}`)
const home = await mkdtemp(path.join(tmpdir(), 'tesselwick-home-'))
// A folder that was shown before appears at once, so each run opens another.
for (let run = 0; run <= RUNS; run++) {
  const folder = path.join(home, `Pictures ${run}`)
  await mkdir(folder)
  for (const name of names) await writeFile(path.join(folder, name), '')
}

const app = await runApp({ home, environment: { SKIP_ONBOARDING: 'true' } })
try {
  const window = await app.window()
  await window.setViewportSize({ width: 1280, height: 800 })
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  const row = (name: string) => window.locator(`[data-app-tab-active] [data-file-system-item="${name}"]`)

  // measure calls ours once more than RUNS, so this goes from 0 to 5 and meets each of the six
  // folders once.
  let run = 0
  await measure({
    name: 'Files on a folder of 10,000',
    runs: RUNS,
    async ours() {
      const folder = `Pictures ${run++}/`
      const shown = { within: `[data-app-tab-active] [data-file-system-folder="${folder}"]`, words: names[9] }
      const took = await timeUntilShown(window, shown, () => row(folder).dblclick())
      // The next run needs the parent folder again. This way back isn't in the result, because
      // measure prefers a returned number to its own clock.
      await window.keyboard.press('Alt+ArrowUp')
      await row(folder).waitFor()
      return took
    },
    floor: () =>
      window.evaluate(async (all) => {
        const began = performance.now()
        const list = document.createElement('ul')
        list.style.cssText = 'position: fixed; inset: 0; z-index: 99; overflow: auto; background: Canvas'
        list.append(...all.map((name) => Object.assign(document.createElement('li'), { textContent: name })))
        document.body.append(list)
        // The frame callback runs before layout and paint, so the timeout set inside it lets that
        // work finish before the clock is read.
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
        const took = performance.now() - began
        list.remove()
        return took
      }, names),
  })

  await row('Pictures 0/').dblclick()
  await row(`Pictures 0/${names[0]}`).click()
  // The clicked row is names[0] and the index rises before it is used, so the first press awaits
  // names[1] and the 31st names[31].
  let at = 0
  await measure({
    name: 'a key press to the moved selection, against one frame',
    runs: 30,
    ours: () =>
      timeUntilShown(window, { within: '[data-app-tab-active] [aria-selected=true]', words: names[++at] }, () =>
        window.keyboard.press('ArrowDown'),
      ),
    floor: await bareFrame(window),
  })
} finally {
  // The app ends first, so that it no longer uses the folder while that is deleted.
  await app.end()
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
}
