import { PAGE_EDIT_PARAM } from '../../src/shared/browser/page-edit-address.ts'
import { PAGE_EDITOR_BOOT_CHANNEL } from '../../src/shared/page-editor/messages.ts'

export type EditorChannel = { send(value: unknown): void; onMessage(listener: (value: unknown) => void): void }
/** All that the person does in the page comes here before the page hears of it. */
export type InputGate = {
  hear: (event: Event) => void
  /** What the person typed before there was anybody to take it. */
  early: string
  /** Where they pressed before that, in the window's own pixels: the words belong there. */
  pressed?: { x: number; y: number }
}

/**
 * What the page is kept from hearing while it is edited. The last ones are told too late to be held back, and only watched: a composition
 * is left to the browser.
 */
const HEARD = `pointerdown pointerup mousedown mouseup click auxclick dblclick submit dragstart drop
  keydown keypress keyup beforeinput input paste cut copy
  pointermove compositionstart compositionend focusin focusout blur scroll resize pagehide`.split(/\s+/)

/** Within this time after its page, the editor is there. A page that has stood for longer was used as one. */
const COMES_UP_MS = 3000

/** For every page: it does little where the page's address does not say that it is open for editing. */
export const startScript = (): string =>
  `(${start.toString()})(${JSON.stringify({ param: PAGE_EDIT_PARAM, boot: PAGE_EDITOR_BOOT_CHANNEL, heard: HEARD, comesUpMs: COMES_UP_MS })})`

/** Handed over as text: it may use nothing from outside itself. */
const start = (names: { param: string; boot: string; heard: string[]; comesUpMs: number }) => (channel: EditorChannel) => {
  if (top !== self) return
  if (!location.href.includes(names.param)) {
    // A tab that is edited comes up as its page first where it was moved to: what the person does there already is for the editor.
    let said: { text: string; pressed: { x: number; y: number } } | undefined
    let isReplaced = false
    const tell = () => {
      if (said && isReplaced) channel.send({ type: 'typed', ...said })
    }
    const hear = (event: Event) => {
      if (!event.isTrusted) return
      if (event instanceof MouseEvent) said = { text: '', pressed: { x: event.clientX, y: event.clientY } }
      else if (said && event instanceof KeyboardEvent && event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
        // What has the keyboard in the page takes it.
        if (event.target === document.body) said.text += event.key
      }
      tell()
    }
    const heard = ['mousedown', 'keydown']
    for (const type of heard) addEventListener(type, hear, true)
    setTimeout(() => {
      if (!isReplaced) for (const type of heard) removeEventListener(type, hear, true)
    }, names.comesUpMs)
    channel.onMessage((value) => {
      isReplaced = performance.now() < names.comesUpMs && (value as { isReplaced?: boolean }).isReplaced === true
      tell()
    })
    return
  }
  const gate: InputGate = {
    early: '',
    hear(event) {
      if (!event.isTrusted) return
      if (event instanceof KeyboardEvent && event.type === 'keydown' && event.key.length === 1 && !event.ctrlKey && !event.metaKey)
        gate.early += event.key
      if (event instanceof MouseEvent && event.type === 'mousedown' && event.button === 0) {
        gate.pressed = { x: event.clientX, y: event.clientY }
        gate.early = ''
      }
      if (!/^(?:click|submit|beforeinput)$/.test(event.type)) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
  }
  // Before any listener of the page's own.
  for (const type of names.heard) addEventListener(type, (event) => gate.hear(event), { capture: true, passive: false })
  channel.onMessage((boot) => {
    const { bundle, error } = boot as { bundle?: string; error?: string }
    // Where there is no editor, the page is as it always is.
    if (error !== undefined) gate.hear = () => {}
    if (bundle === undefined) return
    // The page's rules for scripts do not hold here, nor does it reach what runs here.
    // oxlint-disable-next-line no-eval -- The app's own script, in a world that only the app reaches.
    const editor = (0, eval)(`${bundle}\n;script`) as { startEditor(services: object): void }
    editor.startEditor({ boot, channel, gate })
  })
  channel.send([names.boot])
}
