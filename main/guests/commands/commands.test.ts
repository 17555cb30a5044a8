import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { MemoryGuest } from '@tesselwick/desktop/memory/memory-guest.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SUBCOMMANDS } from '../../agent-browser/command/words.ts'
import { actOf } from '../agent-pointer/act-of.ts'
import { createEntry } from '../guest-entry.ts'
import { presses } from '../presses.ts'
import { withMacEditingCommands } from './mac-editing-commands.ts'
import { isOnQuads } from './aimed-element.ts'
import { letPersonGoFirst } from './person-first.ts'
import { refusePasting } from './persons-clipboard.ts'
import { REFUSED_WORK } from './refusals.ts'
import { keepRunningScript, keptScriptOf, runScript } from './running-scripts.ts'
import { sendCommand } from './send-command.ts'

async function openPage() {
  const desktop = createMemoryDesktop()
  const guest = await desktop.capabilities.guests.claim(await desktop.windows.open({ bootValues: {} }), 'page')
  const entry = Object.assign(createEntry('page'), { guestContents: guest })
  const sent: string[] = []
  const answers: Record<string, (params: { type?: string }) => unknown> = {}
  const send = (method: string, params: object = {}, frame?: string) =>
    sendCommand({
      drawing: undefined,
      entry,
      frame,
      logger: silentLogger,
      method,
      params,
      async road(name, given: { type?: string }) {
        sent.push(given.type ?? name)
        return answers[name]?.(given) ?? {}
      },
    })
  return { answers, entry, guest, send, sent }
}

test('what the agents’ browser command refuses cannot be done by any command of its program', () => {
  expect(Object.keys(REFUSED_WORK).filter((word) => !SUBCOMMANDS[word]?.refused)).toEqual([])
})

test('the agent’s pointer stays in a page while the agent is working there', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { entry, guest, send } = await openPage()
  let isWorkedIn = true
  Object.assign(entry, { isWorkedIn: () => isWorkedIn, shown: true })
  await send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 1, y: 2 })
  const hasLeft = () => JSON.stringify((guest as MemoryGuest).done).includes(JSON.stringify('{"kind":"leave"}').slice(1, -1))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(hasLeft()).toBe(false)
  isWorkedIn = false
  await vi.advanceTimersByTimeAsync(3000)
  expect(hasLeft()).toBe(true)
})

test('a click is only sent if the element is still there', async () => {
  const { answers, send, sent } = await openPage()
  const quadAt = (left: number, top: number) => [left, top, left + 50, top, left + 50, top + 20, left, top + 20]
  const boxAt = (left: number, top: number) => ({ model: { border: quadAt(left, top), content: quadAt(left, top) } })
  const mouse = (type: string, x: number, y: number) => send('Input.dispatchMouseEvent', { type, x, y })

  answers['DOM.getBoxModel'] = () => boxAt(0, 0)
  await send('DOM.getBoxModel', { backendNodeId: 7 })
  await mouse('mouseMoved', 25, 10)
  expect(sent).not.toContain('Runtime.evaluate')
  answers['DOM.getBoxModel'] = () => boxAt(0, 200)
  await expect(mouse('mousePressed', 25, 10)).rejects.toThrow('the element moved after it was measured')
  // Nothing aims at the place any more, like at the second press of a double-click.
  await mouse('mousePressed', 25, 10)
  expect(sent.filter((one) => one === 'mousePressed')).toHaveLength(1)

  answers['Runtime.evaluate'] = () => ({ result: { objectId: 'button' } })
  answers['DOM.getBoxModel'] = () => boxAt(0, 0)
  await mouse('mouseMoved', 25, 10)
  answers['DOM.getBoxModel'] = () => {
    throw new Error('Could not find node with given id')
  }
  await expect(mouse('mousePressed', 25, 10)).rejects.toThrow('can no longer be found')
  answers['DOM.getBoxModel'] = () => boxAt(0, 0)
  await mouse('mouseMoved', 25, 10)
  answers['DOM.getBoxModel'] = () => boxAt(-5, -5)
  await mouse('mousePressed', 25, 10)
  expect(sent.at(-1)).toBe('mousePressed')

  const quad = [quadAt(0, 0)]
  expect([isOnQuads({ x: 50, y: 5 }, quad), isOnQuads({ x: 51, y: 5 }, quad), isOnQuads({ x: 5, y: 5 }, [])]).toEqual([true, false, false])
})

test('a click waits only briefly for a slow page, and whatever reads that page waits for the click', async () => {
  const { answers, send, sent } = await openPage()
  const move = Promise.withResolvers<object>()
  answers['Input.dispatchMouseEvent'] = ({ type }) => (type === 'mouseMoved' ? move.promise : {})
  const mouse = (type: string, buttons = 0) => send('Input.dispatchMouseEvent', { type, x: 5, y: 5, buttons })
  await mouse('mouseMoved')
  const reading = send('DOM.getDocument')
  await mouse('mousePressed')
  expect(sent).not.toContain('DOM.getDocument')
  const drag = mouse('mouseMoved', 1)
  move.resolve({})
  await Promise.all([reading, drag])
  expect(sent.slice(-2).toSorted()).toEqual(['DOM.getDocument', 'mouseMoved'])
})

test('a page with an open dialog gets no input, but releases pressed keys, and does not block scripts', async () => {
  const { answers, guest, send, sent } = await openPage()
  presses.note('page', { by: 'agent', at: Date.now() })
  onTestFinished(() => presses.forget('page'))
  const { promise, resolve } = Promise.withResolvers()
  answers['Runtime.evaluate'] = () => promise
  const script = send('Runtime.evaluate', { expression: 'confirm("Leave?")' })
  guest.change({ dialog: { kind: 'confirm', message: 'Leave?', text: '' } })
  await expect(script).rejects.toThrow('"Leave?"')
  await expect(send('Input.dispatchKeyEvent', { type: 'keyDown' })).rejects.toThrow('"Leave?"')
  await send('Input.dispatchKeyEvent', { type: 'keyUp' })
  expect(sent).toEqual(['Runtime.evaluate', 'keyUp'])
  // The agent's program closes this kind by itself.
  guest.change({ dialog: { kind: 'alert', message: 'Saved', text: '' } })
  const other = send('Runtime.evaluate', { expression: 'alert("Saved")' })
  resolve('put away')
  expect(await other).toBe('put away')
})

test('an agent that reads a page as it asks the person something doesn’t wait for their answer', async () => {
  const { answers, guest, send } = await openPage()
  presses.note('page', { by: 'person', at: Date.now() })
  onTestFinished(() => presses.forget('page'))
  answers['DOM.getDocument'] = () => new Promise(() => {})
  const reading = send('DOM.getDocument')
  guest.change({ dialog: { kind: 'confirm', message: 'Delete?', text: '' } })
  await expect(reading).rejects.toThrow('It is theirs to answer')
})

test('an agent’s keys never go into what the person wrote, however long ago, but it may work beside that', async () => {
  const { entry, guest } = await openPage()
  Object.assign(guest, { isInTheirText: async () => true })
  const send = (method: string, params: object) => letPersonGoFirst(entry, { frame: undefined, method, params })
  await expect(send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter' })).rejects.toThrow('The user wrote the text in the field')
  await expect(send('Input.insertText', { text: 'a' })).rejects.toThrow('The user wrote')
  await send('Input.dispatchMouseEvent', { type: 'mousePressed' })
  Object.assign(guest, { holdsOffAgent: async () => true })
  const acts = ['this.focus()', `this.value = ''`, 'this.click()'].map((does) => `function() { ${does}; }`)
  for (const functionDeclaration of acts)
    await expect(send('Runtime.callFunctionOn', { functionDeclaration })).rejects.toThrow('The user is writing in this page')
  await send('Input.dispatchMouseEvent', { type: 'mouseReleased' })
  await send('Runtime.evaluate', { expression: 'document.title' })
  await expect(send('Page.navigate', { url: 'https://site.test/' })).rejects.toThrow('The user is filling in this page')
})

test('a click of the person’s ends the text that an agent is typing, and not what it types into a field of its own choice', async () => {
  const { entry } = await openPage()
  const send = (method: string, params: object) => letPersonGoFirst(entry, { frame: undefined, method, params })
  const type = () => send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a' })
  onTestFinished(() => presses.forget('page'))
  presses.note('page', { by: 'person', at: Date.now() - 1 })
  await type()
  await type()
  presses.note('page', { by: 'person', at: Date.now() + 1 })
  await expect(type()).rejects.toThrow('The user has clicked in this page')
  await send('Runtime.callFunctionOn', { functionDeclaration: 'function() { this.focus() }' })
  await type()
})

test('a page that hangs gives no picture, and its agent is told in time', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { answers, send } = await openPage()
  answers['Runtime.evaluate'] = () => new Promise(() => {})
  await Promise.all([
    expect(send('Page.captureScreenshot')).rejects.toThrow('The page drew nothing within 5s. The page may be busy'),
    vi.advanceTimersByTimeAsync(5000),
  ])
})

test('deleting cookies keeps those of other pages', async () => {
  const { answers, send, sent } = await openPage()
  answers['Network.getCookies'] = () => ({ cookies: [{ name: 'a', domain: 'site.test', path: '/' }] })
  await send('Network.clearBrowserCookies')
  expect(sent).toEqual(['Network.getCookies', 'Network.deleteCookies'])
})

test('a long script continues, and its result can be requested by its name', async () => {
  const work = Promise.withResolvers<unknown>()
  const send = async (_method: string, params: { expression?: string }) => (params.expression === 'work()' ? work.promise : {})
  const run = (expression: string, targetId = 'a') => runScript({ params: { expression }, send, targetId, waitMs: 20 })
  const told = await run('work()').catch((error: Error) => error.message)
  expect(told).toMatch(/^The script was still running after 0s\. .*\[running script: [0-9a-z]{8}\]$/)
  const name = /\[running script: \w+\]$/.exec(String(told))?.[0] ?? ''
  await expect(run(name)).rejects.toThrow(name)
  await expect(run(name, 'b')).rejects.toThrow('no longer kept')
  work.resolve({ result: { value: 5 } })
  expect(await run(name)).toEqual({ result: { value: 5 } })

  const never = new Promise(() => {})
  await expect(runScript({ params: { expression: 'for(;;);' }, send: () => never, targetId: 'a', waitMs: 20 })).rejects.toMatchObject({
    name: 'CdpCommandTimeoutError',
  })
  const [oldest] = Array.from({ length: 21 }, () => keepRunningScript(never, 0, 'a'))
  expect(() => keptScriptOf({ expression: `[running script: ${oldest?.id}]` }, 'a')).toThrow('no longer kept')
  expect(keptScriptOf({ expression: 'document.title' }, 'a')).toBeNull()
})

test.each([
  ['Input.dispatchMouseEvent', { type: 'mousePressed', x: 1, y: 2 }, { kind: 'press', x: 1, y: 2 }],
  ['Input.dispatchMouseEvent', { type: 'mouseWheel', x: 0, y: 0, deltaY: 30 }, { kind: 'scroll', dy: 30 }],
  ['Input.dispatchMouseEvent', { type: 'mouseMoved', x: '1', y: 2 }, { kind: 'here' }],
  ['Input.dispatchKeyEvent', { type: 'keyUp' }, { kind: 'here' }],
  ['Input.insertText', {}, { kind: 'type' }],
  ['Page.enable', {}, undefined],
])('%s with %o is shown as %o', (method, params, act) => expect(actOf(method, params)).toEqual(act))

test('an agent’s shortcuts edit text on a Mac', () => {
  const commandOf = (modifiers: number, code: string, type = 'rawKeyDown') =>
    (withMacEditingCommands('Input.dispatchKeyEvent', { type, code, modifiers }, 'darwin') as { commands?: string[] }).commands?.[0]
  expect([commandOf(2, 'KeyA'), commandOf(4, 'KeyZ'), commandOf(12, 'KeyZ')]).toEqual(['selectAll', 'undo', 'redo'])
  expect([commandOf(5, 'KeyA'), commandOf(4, 'KeyA', 'keyUp'), commandOf(2, 'KeyC')]).toEqual([undefined, undefined, undefined])
})

test('an agent never pastes what the person has copied or selected', async () => {
  const { send, sent } = await openPage()
  await expect(send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'v', modifiers: 2 })).rejects.toThrow('The clipboard is the user’s')
  await send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'v', modifiers: 2 })
  expect(sent).toEqual(['keyUp'])
  const pastes = (params: object, platform: NodeJS.Platform = 'linux') => {
    try {
      return refusePasting({ type: 'rawKeyDown', ...params }, platform)
    } catch {
      return true
    }
  }
  const ways = [
    { key: 'V', modifiers: 10 },
    { windowsVirtualKeyCode: 86, modifiers: 4 },
    { key: 'Insert', modifiers: 8 },
  ]
  expect([...ways, { commands: ['pasteAsPlainText'] }, { button: 'middle' }].map((way) => pastes(way))).toEqual(Array(5).fill(true))
  const others = [{ key: 'v' }, { key: 'V', modifiers: 8 }, { key: 'c', modifiers: 2 }, { key: 'Insert' }, { button: 'left' }]
  expect([...others.map((way) => pastes(way)), pastes({ button: 'middle' }, 'darwin')]).toEqual(Array(6).fill(undefined))
})

test('reading a page that has just opened waits until it is ready, once and not for long', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { guest, send, sent } = await openPage()
  const isRead: (() => void)[] = []
  vi.spyOn(guest, 'state').mockReturnValue({ ...guest.state(), stage: 'committed' })
  vi.spyOn(guest, 'on').mockImplementation((name, listener) => {
    if (name === 'ready') isRead.push(listener as () => void)
    return () => {}
  })
  const look = () => send('Runtime.evaluate', { expression: 'document.title' })
  const first = look()
  await vi.advanceTimersByTimeAsync(500)
  expect(sent).toEqual([])
  isRead[0]()
  await first
  // The next page never finishes loading.
  const next = look()
  await vi.advanceTimersByTimeAsync(1000)
  await next
  await look()
  expect(sent).toHaveLength(3)
})
