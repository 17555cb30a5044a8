import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestHome, openWindow, startTestDesktop, type TestHome } from './testing/start-test-desktop.ts'
import type { Desktop } from './types/desktop.ts'

let home: TestHome
let desktop: Desktop
beforeAll(async () => {
  home = await createTestHome()
  desktop = await startTestDesktop(home)
})
afterAll(async () => {
  await desktop.stop()
  await home.remove()
})

test('markup of others loses what could act, and keeps what the viewers draw', async () => {
  const window = await openWindow(desktop)
  const cases = [
    ['<b onclick="x()">a</b>', '<b>a</b>'],
    ['<script>x()</script>a', 'a'],
    ['<a href="javascript:x()">a</a>', '<a>a</a>'],
    ['<iframe src="https://evil.example"></iframe>a', 'a'],
    ['<controlledframe src="https://evil.example"></controlledframe>a', 'a'],
    ['<meta http-equiv="refresh" content="0;url=https://evil.example">a', 'a'],
    ['<media-chrome style="color:red" onplay="x()">a</media-chrome>', '<media-chrome style="color:red">a</media-chrome>'],
    ['<math><semantics><mi>a</mi><annotation encoding="x">a</annotation></semantics></math>', undefined],
  ] as const
  for (const [given, left] of cases)
    expect(await window.run(`(slot.innerHTML = ${JSON.stringify(given)}, slot.innerHTML)`)).toBe(left ?? given)
})

test('scripts come from the built files alone', async () => {
  const window = await openWindow(desktop)
  const outcome = (expression: string) => window.run(`(() => { try { ${expression}; return 'done' } catch { return 'refused' } })()`)
  const tries = {
    'a worker of the build': [`new Worker('/assets/worker.js')`, 'done'],
    'a worker from text': [`new Worker(URL.createObjectURL(new Blob(['1'])))`, 'refused'],
    'a script from elsewhere': [`document.createElement('script').src = 'https://evil.example/a.js'`, 'refused'],
    'a script outside the build': [`document.createElement('script').src = '/assets/../evil.js'`, 'refused'],
    'text as a script': [`document.createElement('script').text = 'x()'`, 'refused'],
    'another policy that passes everything': [`trustedTypes.createPolicy('evil', { createHTML: (text) => text })`, 'refused'],
  }
  for (const [name, [expression, expected]] of Object.entries(tries)) expect([name, await outcome(expression)]).toEqual([name, expected])
})
