import { fillPickedField } from '../../page/fill-picked-field.ts'
import type { OwnKey } from '../../page/guest-news.ts'
import type { Guest } from '../../types/guests.ts'
import { runExpression, type OwnWindow } from '../app-window.ts'
import { keyPressOf } from '../keys.ts'
import type { Session } from '../pipe.ts'
import { guestElementExpression } from './guest-elements.ts'
import type { HeldGuest } from './held-guest.ts'
import { withFocus, type Act } from './lent-focus.ts'

/** How long after a simulated press the page may still report it. */
const TOLD_WITHIN_MS = 1000
/** A page that wants a file after a simulated press asks only after the press has ended. */
const CHOOSER_WAIT_MS = 1000

const ACTS: Record<string, Act> = {
  keyDown: 'first',
  rawKeyDown: 'first',
  char: 'next',
  keyUp: 'last',
  touchStart: 'first',
  touchMove: 'next',
  touchEnd: 'last',
  touchCancel: 'last',
}
/**
 * These commands take no focus. The page acts on a click as the button comes up, and may navigate: by then, the person's keys no longer go
 * to it.
 */
const WITHOUT_FOCUS =
  /^(?:mouseMoved|mouseReleased|mouseWheel)$|^Input\.(?:synthesize(?:Scroll|Pinch)Gesture|setIgnoreInputEvents|setInterceptDrags|cancelDragging)$/

type InputParams = { type?: string; key?: string; windowsVirtualKeyCode?: number; text?: string }

/** Sends input to a guest without taking the keyboard away from the person. */
export function createGuestInput(one: HeldGuest, window: OwnWindow) {
  /** Simulated presses and turns of the wheel that the page hasn't reported yet. */
  let untold: { kind: 'press' | 'wheel'; until: number }[] = []

  /** Returns whether a text field took the text. Throws if the focused field takes other kinds of values. */
  async function typeText(from: Session, text: string): Promise<boolean> {
    const { result } = await from.send('Runtime.evaluate', {
      expression: `(() => {
        let at = document
        while (at.activeElement?.contentDocument) at = at.activeElement.contentDocument
        while (at.activeElement?.shadowRoot) at = at.activeElement.shadowRoot
        if (/^i?frame$/i.test(at.activeElement?.tagName ?? '')) return at.activeElement
        const text = ${JSON.stringify(text)}
        return (${String(fillPickedField)})(at.activeElement, text) || (at.ownerDocument ?? at).execCommand('insertText', false, text)
      })()`,
      userGesture: true,
    })
    if (typeof result.value === 'string') throw new Error(result.value)
    if (!result.objectId) return result.value === true
    const { node } = await from.send('DOM.describeNode', { objectId: result.objectId })
    const frame = node.frameId && one.parts.get(node.frameId)
    return frame ? typeText(frame.session, text) : false
  }

  async function send(to: Session, part: Session, method: string, params: object): Promise<unknown> {
    const { type = '', key, windowsVirtualKeyCode: keyCode, text = '' } = params as InputParams
    const sent = () => to.sendAny(method, params)
    if (method === 'Input.insertText' && (text === '' || (await typeText(part, text)))) return {}
    if (type === 'mouseReleased')
      setTimeout(() => to.tell('Page.setInterceptFileChooserDialog', { enabled: false }), CHOOSER_WAIT_MS).unref()
    if (type === 'mouseWheel') return turnWheel(to, params)
    if (WITHOUT_FOCUS.test(method) || WITHOUT_FOCUS.test(type)) return sent()
    const act = ACTS[type] ?? 'only'
    if (method === 'Input.dispatchKeyEvent') {
      const isDown = act === 'first'
      const keys: OwnKey[] = act === 'next' ? [] : [{ isDown, key, keyCode }]
      return withFocus(one, window, act, keys, sent)
    }
    if (type === 'mousePressed') {
      // Otherwise the system's file dialog would open in front of the person.
      to.tell('Page.setInterceptFileChooserDialog', { enabled: true })
      return withFocus(one, window, 'press', [], () => ours('press', sent))
    }
    return withFocus(one, window, act, [], sent)
  }
  /** The browser measures the wheel's distance on the screen. A page that is shown smaller would scroll too far. */
  async function turnWheel(to: Session, params: { deltaX?: number; deltaY?: number }) {
    const shownScale = `(() => { const guest = ${guestElementExpression(one.id ?? '')}; return guest.getBoundingClientRect().width / guest.offsetWidth })()`
    const scale = Number(await runExpression(window.session, shownScale).catch(() => 1)) || 1
    const { deltaX = 0, deltaY = 0 } = params
    return ours('wheel', () => to.sendAny('Input.dispatchMouseEvent', { ...params, deltaX: deltaX * scale, deltaY: deltaY * scale }))
  }
  function ours(kind: 'press' | 'wheel', sent: () => Promise<unknown>) {
    const act = { kind, until: Infinity }
    untold.push(act)
    return sent().finally(() => void (act.until = Date.now() + TOLD_WITHIN_MS))
  }

  return {
    /** Sends a command to the page or a frame of it over the given session. `part` is what the app knows that page or frame as. */
    send,
    /** Whether an event that the page reports comes from the app's own input. */
    isOurs(kind: 'press' | 'wheel' | 'key'): boolean {
      untold = untold.filter(({ until }) => until > Date.now())
      const at = untold.findIndex((each) => each.kind === kind)
      if (at >= 0) untold.splice(at, 1)
      return at >= 0
    },
    type: async (text: string) => {
      if (!(await typeText(one.session, text))) throw new Error('No field of the page takes text')
    },
    pressKey: async (chord: string) => {
      const press = keyPressOf(chord)
      const down = send(one.session, one.session, 'Input.dispatchKeyEvent', { type: press.text ? 'keyDown' : 'rawKeyDown', ...press })
      await down
      await send(one.session, one.session, 'Input.dispatchKeyEvent', { type: 'keyUp', ...press, text: undefined })
    },
    // Each event waits for the one before. Sent all at once, they could miss a frame that has only just appeared.
    click: async ({ x, y, button = 'left', count = 1 }: Parameters<Guest['click']>[0]) => {
      const mouse = (type: string, rest = {}) => send(one.session, one.session, 'Input.dispatchMouseEvent', { type, x, y, ...rest })
      await mouse('mouseMoved')
      for (let clickCount = 1; clickCount <= count; clickCount++) {
        await mouse('mousePressed', { button, clickCount })
        await mouse('mouseReleased', { button, clickCount })
      }
    },
  }
}
