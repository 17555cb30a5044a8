import { PAGE_EDIT_PARAM } from '../../src/shared/browser/page-edit-address.ts'
import { PAGE_EDITOR_BOOT_CHANNEL, type EarlyWords } from '../../src/shared/page-editor/messages.ts'

export type EditorChannel = { send(value: unknown): void; onMessage(listener: (value: unknown) => void): void }
/** All that the person does in the page comes here before the page hears of it. */
export type InputGate = {
  hear: (event: Event) => void
  /** Adds an event to `early`, if it says where words belong or types them. */
  note: (event: Event) => void
  /** What the person did while there was nobody to take it. */
  early: EarlyWords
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
  const early: EarlyWords = []
  function note(event: Event) {
    if (event instanceof MouseEvent && event.type === 'mousedown' && event.button === 0) {
      if (early.at(-1)?.text === '') early.pop()
      early.push({ text: '', pressed: { x: event.clientX, y: event.clientY } })
    } else if (event instanceof KeyboardEvent && event.type === 'keydown' && event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
      if (!early.length) early.push({ text: '' })
      early[early.length - 1].text += event.key
    }
  }
  if (!location.href.includes(names.param)) {
    // It may be about to make way for its editor: what the person does here by then is for that. So is what they did at once in a page that
    // has just come, since a tab that is edited comes up as its page first where it was moved to.
    let isReplaced = false
    const tell = () => {
      if (isReplaced && early.length) channel.send({ type: 'typed', words: early })
    }
    const hear = (event: Event) => {
      if (!event.isTrusted) return
      // What has the keyboard in the page takes them.
      if (event instanceof KeyboardEvent && (!early.length || event.target !== document.body)) return
      note(event)
      tell()
    }
    const heard = ['mousedown', 'keydown']
    const listen = () => heard.forEach((type) => addEventListener(type, hear, true))
    function stop() {
      for (const type of heard) removeEventListener(type, hear, true)
      early.length = 0
    }
    listen()
    setTimeout(() => isReplaced || stop(), names.comesUpMs)
    channel.onMessage((value) => {
      isReplaced = (value as { isReplaced?: boolean }).isReplaced === true
      if (!isReplaced) return stop()
      listen()
      return tell()
    })
    return
  }
  const gate: InputGate = {
    early,
    note,
    hear(event) {
      if (!event.isTrusted) return
      note(event)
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
