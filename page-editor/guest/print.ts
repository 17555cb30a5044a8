/** Page to main process: the frame has started, it has printed for the last press, or it asks whether it may. */
type PagePrint = { kind: 'started' } | { kind: 'printed' } | { kind: 'asks'; id: number }
/** Main process to page: when the person has pressed something, in milliseconds since 1970, or the answer. */
export type PrintAnswer = { pressedAt: number } | { id: number; isAllowed: boolean }
type PrintChannel = { send(print: PagePrint): void; onMessage(listener: (answer: unknown) => void): void }

/** Runs in every frame of a page, in the same JavaScript world as the page's scripts. */
export const printScript = (): string => printByPress.toString()

/**
 * Lets the page open the print dialog once for each press of the person's. Right after the press it opens at once, since many pages change
 * their content for the printer and then change it back. Otherwise the app is asked. The page may change any global, so nothing here uses
 * globals once its scripts run. It is sent to the page as text, so it may use nothing from outside itself.
 */
function printByPress(channel: PrintChannel) {
  const { apply } = Reflect
  /* oxlint-disable typescript/unbound-method -- Each is called for its own object. */
  const { toString } = Function.prototype
  const { includes, startsWith, toLowerCase } = String.prototype
  const { execCommand } = Document.prototype
  const openDocument = Document.prototype.open as (...given: unknown[]) => unknown
  /* oxlint-enable typescript/unbound-method */
  const openWindow = globalThis.open
  const { now } = Date
  const AT_ONCE_MS = 1000
  const waiting = { __proto__: null } as unknown as Record<number, (() => void) | undefined>
  let lastId = 0
  let pressedAt = -Infinity
  channel.onMessage((value) => {
    const answer = value as PrintAnswer
    if ('pressedAt' in answer) {
      pressedAt = answer.pressedAt
      return
    }
    const print = waiting[answer.id]
    delete waiting[answer.id]
    if (!answer.isAllowed) return
    // The press that allows it can be told after the page has asked.
    pressedAt = -Infinity
    print?.()
  })

  const guard = (target: Window) => {
    // oxlint-disable-next-line typescript/unbound-method -- It is called for its own window.
    const own = target.print
    // The page that opened this window may have done it already.
    if (!apply(includes, apply(toString, own, []), ['[native code]'])) return
    target.print = function print() {
      const isAnswer = now() - pressedAt < AT_ONCE_MS
      pressedAt = -Infinity
      if (isAnswer) {
        channel.send({ kind: 'printed' })
        apply(own, target, [])
        return
      }
      waiting[++lastId] = () => apply(own, target, [])
      channel.send({ kind: 'asks', id: lastId })
    }
  }
  /** Until a window that the page opens has loaded something, no script of the app runs there. */
  const guardOpened = (opened: Window | null) => {
    try {
      if (opened && opened.top === opened && apply(startsWith, opened.location.href, ['about:blank'])) guard(opened)
    } catch {
      // The window already shows another site.
    }
  }
  guard(window)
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
