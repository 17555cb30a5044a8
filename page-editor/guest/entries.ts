/** What was entered in a field of a page, and what it held before. */
type FieldEntry = { field: string; before: string; value: string }
/** Page to main process, whenever it has changed. The main process sends the entries back once the page has been restored. */
export type PageEntries = { address: string; entries: FieldEntry[] }
type EntriesChannel = { send(entries: PageEntries): void; onMessage(listener: (entries: unknown) => void): void }

/** Runs in every page, isolated from its scripts. All the entries of a page have at most so many characters. */
export const entriesScript = (mostChars: number): string => `(channel) => (${tellEntries.toString()})(channel, ${mostChars})`

/**
 * Tells what the person has entered in the page's fields and hasn't sent, without what is secret or what the site doesn't want kept. It is
 * sent to the page as text, so it may use nothing from outside itself.
 */
function tellEntries(channel: EntriesChannel, mostChars: number) {
  if (top !== self) return
  type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement
  const isChoice = (field: Field): field is HTMLInputElement => /^(?:checkbox|radio)$/.test(field.type)

  const LOOK_EVERY_MS = 1000
  /** Many pages make their fields only after they have loaded. */
  const FILLED_WITHIN_MS = 10_000
  const NEVER_KEPT = /^(?:button|file|hidden|image|password|reset|submit)$/
  const EXCLUDED_BY_SITE = /(?:^|\s)(?:off|one-time-code|(?:current|new)-password|cc-\S+)(?:\s|$)/i
  const SECRET_NAME = /passw|passcode|passphrase|pwd|one.?time|otp|cvc|cvv|csc|card.?n/i
  /** A number that is entered alone is quickly entered again, and may be the beginning of a card's. */
  const ONLY_DIGITS = /^\d(?:[ -]?\d){7,}$/
  const CARD_NUMBER = /\d(?:[ -]?\d){12,18}/g

  /** What each field held before the person came to it. */
  const before = new WeakMap<Field, string>()
  const entered = new Set<Field>()
  /** Fields that were once password fields. The page may show their text by now. */
  const secret = new WeakSet<Node>()
  new MutationObserver((changes) => {
    for (const { oldValue, target } of changes) if (oldValue?.toLowerCase() === 'password') secret.add(target)
  }).observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })

  function valueOf(field: Field): string {
    if (field instanceof HTMLSelectElement) return JSON.stringify(Array.from(field.selectedOptions, ({ value }) => value))
    return isChoice(field) ? String(field.checked) : field.value
  }
  /** Whether the last digit of a number checks the others, as on every card. */
  function isCardNumber(text: string): boolean {
    const digits = Array.from(text.replace(/\D/g, ''), Number).toReversed()
    const sum = digits.reduce((all, digit, at) => all + (at % 2 ? (digit * 2 > 9 ? digit * 2 - 9 : digit * 2) : digit), 0)
    return sum % 10 === 0
  }
  function isLeftOut(field: Field): boolean {
    if (NEVER_KEPT.test(field.type) || secret.has(field) || SECRET_NAME.test(`${field.name} ${field.id}`)) return true
    if (EXCLUDED_BY_SITE.test(field.getAttribute('autocomplete') ?? '')) return true
    if (field.matches('form[autocomplete=off i] :not([autocomplete])')) return true
    if (isChoice(field) || field instanceof HTMLSelectElement) return false
    const isMasked = getComputedStyle(field).getPropertyValue('-webkit-text-security') !== 'none'
    return isMasked || ONLY_DIGITS.test(field.value.trim()) || (field.value.match(CARD_NUMBER) ?? []).some(isCardNumber)
  }
  /** The page's fields by a name that they also have when it is loaded again. */
  function fieldsByName(): Map<string, Field> {
    const counts = new Map<string, number>()
    const fields = document.querySelectorAll<Field>('input, select, textarea')
    return new Map(
      Array.from(fields, (field) => {
        const name = `${field.localName} ${field.type} ${field.name || field.id}`
        const count = (counts.get(name) ?? 0) + 1
        counts.set(name, count)
        return [`${name} ${count}`, field]
      }),
    )
  }

  let told = ''
  let looking: ReturnType<typeof setInterval> | undefined
  /** A page's scripts send and empty a field without a word, so this looks for as long as there are entries. */
  const look = () => void (looking ??= setInterval(tell, LOOK_EVERY_MS))
  function tell() {
    let room = mostChars
    const entries: FieldEntry[] = []
    for (const field of entered) if (!field.isConnected) entered.delete(field)
    for (const [name, field] of entered.size ? fieldsByName() : []) {
      const was = before.get(field) ?? ''
      const value = entered.has(field) ? valueOf(field) : was
      if (value === was || isLeftOut(field) || (room -= name.length + was.length + value.length) < 0) continue
      entries.push({ field: name, before: was, value })
    }
    const news = { address: location.href, entries }
    const text = JSON.stringify(news)
    if (text !== told) channel.send(news)
    told = text
    if (entries.length) return
    clearInterval(looking)
    looking = undefined
  }

  const fieldOf = (event: Event) => {
    const [into] = event.composedPath()
    const isField = into instanceof HTMLInputElement || into instanceof HTMLSelectElement || into instanceof HTMLTextAreaElement
    return isField && event.isTrusted ? into : undefined
  }
  const passive = { capture: true, passive: true }
  const noteBefore = (event: Event) => {
    const field = fieldOf(event)
    if (field && !before.has(field)) before.set(field, valueOf(field))
  }
  addEventListener('focusin', noteBefore, passive)
  addEventListener(
    'input',
    (event) => {
      const field = fieldOf(event)
      if (!field) return
      if (isChoice(field) && !before.has(field)) before.set(field, String(!field.checked))
      entered.add(field)
      look()
    },
    passive,
  )

  function fill(field: Field, value: string) {
    if (isChoice(field)) return field.click()
    if (field instanceof HTMLSelectElement) {
      const chosen = JSON.parse(value) as string[]
      for (const option of field.options) option.selected = chosen.includes(option.value)
    } else field.value = value
    for (const kind of ['input', 'change']) field.dispatchEvent(new Event(kind, { bubbles: true }))
  }
  channel.onMessage((kept) => {
    let left = kept as FieldEntry[]
    const until = performance.now() + FILLED_WITHIN_MS
    const fillIn = () => {
      const fields = fieldsByName()
      left = left.filter((entry) => {
        const field = fields.get(entry.field)
        if (!field) return true
        // The person or the site has put something else there.
        if (valueOf(field) !== entry.before || isLeftOut(field)) return false
        before.set(field, entry.before)
        fill(field, entry.value)
        // Some choices are only offered after another one.
        if (valueOf(field) !== entry.value) return true
        entered.add(field)
        // The person is asked about these words, too, when they close the page.
        const { tesselwickGuest: watch } = globalThis as unknown as { tesselwickGuest?: { noteRestored(field: Element): void } }
        watch?.noteRestored(field)
        return false
      })
      if (left.length && performance.now() < until) setTimeout(fillIn, LOOK_EVERY_MS / 4)
      else look()
    }
    fillIn()
  })
}
