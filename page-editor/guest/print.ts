/** Page to main process: the frame has started, it has printed for the last press, or it asks whether it may. */
type PagePrint = { kind: 'started' } | { kind: 'printed' } | { kind: 'asks'; id: number }
/** Main process to page: when the person has pressed something, in milliseconds since 1970, or the answer. */
export type PrintAnswer = { pressedAt: number } | { id: number; isAllowed: boolean }
type PrintChannel = { send(print: PagePrint): void; onMessage(listener: (answer: unknown) => void): void }

/** Runs in every frame of a page, in the same JavaScript world as the page's scripts. */
export const printScript = (): string => `(channel) => (${printByPress.toString()})(channel, '${crypto.randomUUID()}')`

/**
 * Lets the page open the print dialog once for each press of the person's. Right after the press it opens at once, since many pages change
 * their content for the printer and then change it back. Otherwise the app is asked. The page may change any global, so nothing here uses
 * globals once its scripts run. It is sent to the page as text, so it may use nothing from outside itself. `taking` is the name of an event
 * by which a frame takes over from the page that opened its window.
 */
function printByPress(channel: PrintChannel, taking: string) {
  type Print = () => void
  /** Calls `answered` once the dialog has closed or was refused. */
  type Decide = (answered: () => void) => void
  type Taking = CustomEvent<(own: Print) => Decide>
  const { apply } = Reflect
  /* oxlint-disable typescript/unbound-method -- Each is called for its own object. */
  const { toString } = Function.prototype
  const { includes, toLowerCase } = String.prototype
  const { addEventListener: listen } = EventTarget.prototype
  const { execCommand } = Document.prototype
  const openDocument = Document.prototype.open as (...given: unknown[]) => unknown
  const { MutationObserver: Observer } = globalThis
  const { observe } = Observer.prototype
  /* oxlint-enable typescript/unbound-method */
  const openWindow = globalThis.open
  const { now } = Date
  const AT_ONCE_MS = 1000
  const waiting = { __proto__: null } as unknown as Record<number, ((isAllowed: boolean) => void) | undefined>
  let lastId = 0
  let pressedAt = -Infinity
  channel.onMessage((value) => {
    const answer = value as PrintAnswer
    if ('pressedAt' in answer) {
      pressedAt = answer.pressedAt
      return
    }
    const take = waiting[answer.id]
    delete waiting[answer.id]
    // The press that allows it can be told after the page has asked.
    if (answer.isAllowed) pressedAt = -Infinity
    take?.(answer.isAllowed)
  })

  const byPress =
    (own: Print, target: Window): Decide =>
    (answered) => {
      const isAnswer = now() - pressedAt < AT_ONCE_MS
      pressedAt = -Infinity
      if (isAnswer) {
        channel.send({ kind: 'printed' })
        apply(own, target, [])
        answered()
        return
      }
      waiting[++lastId] = (isAllowed) => {
        if (isAllowed) apply(own, target, [])
        answered()
      }
      channel.send({ kind: 'asks', id: lastId })
    }
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own window.
  const printOf = (target: Window): Print => target.print
  const isGuarded = (target: Window) => !apply(includes, apply(toString, printOf(target), []), ['[native code]'])
  const guard = (target: Window) => {
    const own = printOf(target)
    // oxlint-disable-next-line typescript/unbound-method -- It is called for its own window.
    const closeOwn = target.close
    let decide = byPress(own, target)
    let asked = 0
    let isClosing = false
    const answered = () => {
      asked--
      if (!asked && isClosing) apply(closeOwn, target, [])
    }
    target.print = function print() {
      asked++
      decide(answered)
    }
    // The browser's own `print` returns only once its dialog has closed, so many pages close their window right after it.
    target.close = function close() {
      if (asked) isClosing = true
      else apply(closeOwn, target, [])
    }
    // `document.open` removes the listeners of the window, but not these.
    apply(listen, target.performance, [taking, ({ detail }: Taking) => void (decide = detail(own))])
  }
  /** Until a window that the page opens has loaded something, no script of the app runs there or in its frames. */
  const guardOpened = (opened: Window | null) => {
    try {
      if (!opened || isGuarded(opened)) return
      guard(opened)
      const guardFrames = () => {
        for (let at = 0; at < opened.length; at++) guardOpened(opened[at])
      }
      apply(observe, new Observer(guardFrames), [opened.document, { childList: true, subtree: true }])
      // An empty frame loads as soon as it is added, and its opener can use it before the observer is told.
      apply(listen, opened.document, ['load', guardFrames, true])
    } catch {
      // The window already shows another site.
    }
  }
  if (isGuarded(window)) performance.dispatchEvent(new CustomEvent(taking, { detail: (own: Print) => byPress(own, window) }))
  else guard(window)
  const printByScript = window.print
  Document.prototype.execCommand = function (this: Document, command: string, ...more: unknown[]) {
    const name = `${command}`
    if (apply(toLowerCase, name, []) !== 'print') return apply(execCommand, this, [name, ...more]) as boolean
    printByScript()
    return true
  }
  globalThis.open = function open(this: unknown, ...given: Parameters<typeof openWindow>) {
    const opened = apply(openWindow, this, given) as Window | null
    guardOpened(opened)
    return opened
  }
  Document.prototype.open = function open(this: Document, ...given: unknown[]) {
    const opened = apply(openDocument, this, given)
    if (given.length > 2) guardOpened(opened as Window | null)
    return opened
  } as typeof Document.prototype.open
  channel.send({ kind: 'started' })
}
