/** What was entered in a field of a page, and what it held before. Formatted text has its markup, too. */
export type FieldEntry = {
  field: string
  before: string
  value: string
  markup?: string | undefined
  /** It was handed over to the site. Whether that has taken it shows once the next page arrives. */
  isSent?: boolean | undefined
}
/** Page to main process, whenever it has changed. */
export type PageEntries = { address: string; entries: FieldEntry[] }
/** Page to main process: the person has to sign in first, so the site hasn't taken what was sent to it. */
export type SignInAsked = { asksSignIn: true }
/** Main process to page: whether it holds these entries by itself, or, if the person wants that, to put them back. */
export type EntriesAsked = { id: string; entries: FieldEntry[]; isPuttingBack: boolean }
/** Page to main process: the entries that it doesn't hold. Comes again if the page gets all of them later. */
export type EntriesLeft = { id: string; left: FieldEntry[] }
type EntriesChannel = { send(news: PageEntries | EntriesLeft | SignInAsked): void; onMessage(listener: (asked: unknown) => void): void }

/** Runs in every page, isolated from its scripts. All the entries of a page have at most so many characters. */
export const entriesScript = (mostChars: number): string => `(channel) => (${tellEntries.toString()})(channel, ${mostChars})`

/**
 * Tells what the person has entered in the page's fields and hasn't sent, without what is secret or what the site doesn't want kept. It is
 * sent to the page as text, so it may use nothing from outside itself.
 */
function tellEntries(channel: EntriesChannel, mostChars: number) {
  type Outer = { tesselwickEntries?: { hear(event: Event): void } }
  const passive = { capture: true, passive: true }
  /** Of a move between two fields of the same web component, the page isn't told. */
  const HEARD = ['focus', 'beforeinput', 'input']
  type Watch = {
    tesselwickGuest?: { isWriting(): boolean; noteRestored(field: Element): void }
    tesselwickKeys?: { hasAgent(): boolean }
  }
  const own = globalThis as Watch
  /** What an agent enters is its own business. */
  const isAgents = ({ type }: Event) => type !== 'focus' && own.tesselwickKeys?.hasAgent() && !own.tesselwickGuest?.isWriting()
  if (top !== self) {
    const tellOuter = (event: Event) => {
      if (isAgents(event)) return
      try {
        ;(top as Outer | null)?.tesselwickEntries?.hear(event)
      } catch {
        // The frame belongs to another site.
      }
    }
    for (const kind of HEARD) addEventListener(kind, tellOuter, passive)
    return
  }
  type FormField = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement
  /** Formatted text is written in ordinary elements. */
  type Field = FormField | HTMLElement
  const isOfForm = (field: Element): field is FormField => /^(?:input|select|textarea)$/.test(field.localName)
  const isSelect = (field: Field): field is HTMLSelectElement => field.localName === 'select'
  const typeOf = (field: Field) => (isOfForm(field) ? field.type : 'formatted')
  const isChoice = (field: Field): field is HTMLInputElement => /^(?:checkbox|radio)$/.test(typeOf(field))

  const LOOK_EVERY_MS = 1000
  /** Many pages get what the site has kept only after they have loaded. */
  const ARRIVES_WITHIN_MS = 3000
  const LOOKS_FOR_MS = 15_000
  /** Shorter texts may stand in a page by chance. */
  const LONG_TEXT = 20
  /** Some choices are only offered after another one. */
  const PUT_BACK_WITHIN_MS = 1500
  const NEVER_KEPT = /^(?:button|file|hidden|image|password|reset|submit)$/
  const EXCLUDED_BY_SITE = /(?:^|\s)(?:off|one-time-code|(?:current|new)-password|cc-\S+)(?:\s|$)/i
  /** Words to search for are quickly entered again. */
  const SEARCH = '[type=search], [role=searchbox], textarea[role=combobox], search *, [role=search] *'
  const BUTTON = 'button, [type=button], [type=image], [type=submit], [role=button]'
  /** How soon after a button was pressed a page's script has sent what was entered, and leaves. */
  const SENT_WITHIN_MS = 5000
  const HAS_DIGITS = /^(?:date|datetime-local|month|time|week)$/
  const SECRET_NAME = /passw|passcode|passphrase|pwd|one.?time|otp|cvc|cvv|csc|card.?n/i
  /** A number that is entered alone is quickly entered again, and may be the beginning of a card's. */
  const ONLY_DIGITS = /^\d(?:[ -]?\d){7,}$/
  const CARD_NUMBER = /\d(?:[ -]?\d){12,18}/g

  /** What each field held before the person came to it. */
  const before = new WeakMap<Field, string>()
  const entered = new Set<Field>()
  /** Fields that were once password fields. The page may show their text by now. */
  const secret = new WeakSet<Node>()
  const types = new MutationObserver((changes) => {
    for (const { oldValue, target } of changes) if (oldValue?.toLowerCase() === 'password') secret.add(target)
  })
  const watchTypes = (root: Node) => types.observe(root, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })
  watchTypes(document)

  function valueOf(field: Field): string {
    if (isSelect(field)) return JSON.stringify(Array.from(field.selectedOptions, ({ value }) => value))
    if (isChoice(field)) return String(field.checked)
    return isOfForm(field) ? field.value : field.innerText.trim()
  }
  /** Pictures that were pasted are left out, since they are too large to be kept. */
  const markupOf = (field: Field) => (isOfForm(field) ? undefined : field.innerHTML.replace(/<img[^>]*\ssrc="data:[^>]*>/gi, ''))
  /** Whether the last digit of a number checks the others, as on every card. */
  function isCardNumber(text: string): boolean {
    const digits = Array.from(text.replace(/\D/g, ''), Number).toReversed()
    const sum = digits.reduce((all, digit, at) => all + (at % 2 ? (digit * 2 > 9 ? digit * 2 - 9 : digit * 2) : digit), 0)
    return sum % 10 === 0
  }
  /** The field, and the web components and frames that it lies in. */
  function placesOf(field: Element): Element[] {
    const root = field.getRootNode() as Root
    const host = 'host' in root ? root.host : root.defaultView?.frameElement
    return host ? [field, ...placesOf(host)] : [field]
  }
  function isLeftOut(field: Field): boolean {
    const type = typeOf(field)
    if (NEVER_KEPT.test(type) || secret.has(field) || SECRET_NAME.test(`${field.getAttribute('name') ?? ''} ${field.id}`)) return true
    if (EXCLUDED_BY_SITE.test(field.getAttribute('autocomplete') ?? '')) return true
    if (field.matches('form[autocomplete=off i] :not([autocomplete])') || placesOf(field).some((at) => at.matches(SEARCH))) return true
    if (isChoice(field) || isSelect(field) || HAS_DIGITS.test(type)) return false
    const isMasked = getComputedStyle(field).getPropertyValue('-webkit-text-security') !== 'none'
    const text = valueOf(field)
    return isMasked || ONLY_DIGITS.test(text.trim()) || (text.match(CARD_NUMBER) ?? []).some(isCardNumber)
  }
  /** Many editors of formatted text have a frame of their own. Of frames, nothing else is kept. */
  const isFormatted = (at: HTMLElement) => at.isContentEditable && (at === at.ownerDocument.body || !at.parentElement?.isContentEditable)
  type Root = Document | ShadowRoot
  function fieldsIn(root: Root): Field[] {
    const editors = Array.from(root.querySelectorAll<HTMLElement>('[contenteditable], body')).filter(isFormatted)
    const isInPage = (root.ownerDocument ?? root) === document
    return isInPage ? [...root.querySelectorAll<FormField>('input, select, textarea'), ...editors] : editors
  }
  /** The page with its web components and frames, without those of other sites. */
  function rootsIn(root: Root): Root[] {
    const inner = Array.from(root.querySelectorAll('*'), (at) => at.shadowRoot ?? (at as HTMLIFrameElement).contentDocument)
    return [root, ...inner.flatMap((each) => (each ? rootsIn(each) : []))]
  }
  /** The page's fields by a name that they also have when it is loaded again. */
  function fieldsByName(): Map<string, Field> {
    const counts = new Map<string, number>()
    return new Map(
      rootsIn(document)
        .flatMap(fieldsIn)
        .map((field) => {
          // Editors of formatted text have other ids each time.
          const name = `${field.localName} ${typeOf(field)} ${isOfForm(field) ? field.name || field.id : (field.ariaLabel ?? '')}`
          const count = (counts.get(name) ?? 0) + 1
          counts.set(name, count)
          return [`${name} ${count}`, field]
        }),
    )
  }

  /** Looking through a large page takes long, so it is only done for a field that isn't known yet. */
  let known = new Map<string, Field>()
  let told = ''
  let looking: ReturnType<typeof setInterval> | undefined
  /** A page's scripts send and empty a field without a word, so this looks for as long as there are entries. */
  function look() {
    looking ??= setInterval(tell, LOOK_EVERY_MS)
    addEventListener('beforeunload', leave)
  }
  function tell() {
    let room = mostChars
    const entries: FieldEntry[] = []
    for (const field of entered) if (!field.isConnected) entered.delete(field)
    if (!entered.isSubsetOf(new Set(known.values()))) known = fieldsByName()
    for (const [name, field] of known) {
      const was = before.get(field) ?? ''
      const value = entered.has(field) ? valueOf(field) : was
      if (value === was || isLeftOut(field)) continue
      const markup = markupOf(field)
      if ((room -= name.length + was.length + value.length + (markup?.length ?? 0)) < 0) continue
      entries.push({ field: name, before: was, value, ...(markup !== undefined && { markup }), ...(sent.has(field) && { isSent: true }) })
    }
    const news = { address: location.href, entries }
    const text = JSON.stringify(news)
    if (text !== told) channel.send(news)
    told = text
    if (entries.length) return
    clearInterval(looking)
    looking = undefined
    removeEventListener('beforeunload', leave)
  }

  /** What was sent with its form, or by a script after a button was pressed, unless the person goes on there. */
  const sent = new Set<Field>()
  let staying: ReturnType<typeof setTimeout> | undefined
  function noteSent(event: Event) {
    const [at] = event.composedPath()
    const by = at instanceof Element && (event.type === 'click' ? at.closest(BUTTON) : at)
    if (!by || !entered.size) return
    const form = by.closest('form')
    for (const field of entered) if (!form || placesOf(field).some((place) => form.contains(place))) sent.add(field)
    clearTimeout(staying)
    staying = setTimeout(() => sent.clear(), SENT_WITHIN_MS)
    tell()
  }
  for (const kind of ['click', 'formdata', 'submit']) addEventListener(kind, noteSent, passive)
  function leave({ isTrusted }: Event) {
    if (!isTrusted) return
    clearTimeout(staying)
    tell()
  }

  let hasAskedSignIn = false
  function findSignIn() {
    if (hasAskedSignIn) return
    hasAskedSignIn = Array.from(document.querySelectorAll('[type=password]')).some((field) => field.checkVisibility())
    if (hasAskedSignIn) channel.send({ asksSignIn: true })
  }
  addEventListener('load', findSignIn)

  function hear(event: Event) {
    const [field] = event.composedPath() as HTMLElement[]
    const isField = field.nodeType === Node.ELEMENT_NODE && (isOfForm(field) ? field.ownerDocument === document : isFormatted(field))
    if (!isField || !event.isTrusted) return
    const isInput = event.type === 'input'
    if (event.type === 'focus') {
      findSignIn()
      watchTypes(field.getRootNode())
    }
    if (!before.has(field) && (!isInput || isChoice(field)))
      before.set(field, isInput ? String(!(field as HTMLInputElement).checked) : valueOf(field))
    // Editors of formatted text may let no input through, and change the text themselves.
    if (!isInput && (event.type === 'focus' || isOfForm(field))) return
    entered.add(field)
    sent.delete(field)
    look()
  }
  Object.assign(globalThis, { tesselwickEntries: { hear } } satisfies Outer)
  for (const kind of HEARD) addEventListener(kind, (event) => isAgents(event) || hear(event), passive)

  function fill(field: Field, { markup = '', value }: FieldEntry) {
    if (isChoice(field)) return field.click()
    if (!isOfForm(field)) return paste(field, { 'text/html': markup, 'text/plain': value })
    if (isSelect(field)) {
      const chosen = JSON.parse(value) as string[]
      for (const option of field.options) option.selected = chosen.includes(option.value)
    } else field.value = value
    for (const kind of ['input', 'change']) field.dispatchEvent(new Event(kind, { bubbles: true }))
  }
  /** Editors of formatted text have a document of their own behind the page, and only take in what is typed or pasted. */
  function paste(field: HTMLElement, content: Record<string, string>) {
    field.focus()
    field.ownerDocument.getSelection()?.selectAllChildren(field)
    const data = new DataTransfer()
    for (const [type, text] of Object.entries(content)) data.setData(type, text)
    const passes = { bubbles: true, cancelable: true, composed: true }
    const isUnused =
      field.dispatchEvent(new ClipboardEvent('paste', { ...passes, clipboardData: data })) &&
      field.dispatchEvent(new InputEvent('beforeinput', { ...passes, inputType: 'insertFromPaste', dataTransfer: data }))
    if (isUnused) field.ownerDocument.execCommand('insertHTML', false, content['text/html'])
  }

  function putBack({ entries, id }: EntriesAsked) {
    let left = entries
    const until = performance.now() + PUT_BACK_WITHIN_MS
    const filled = new Set<Field>()
    function isPutBack(field: Field | undefined, entry: FieldEntry): boolean {
      if (!field || isLeftOut(field)) return false
      const now = valueOf(field)
      const isThere = now === entry.value || (filled.has(field) && !isOfForm(field) && now !== before.get(field))
      if (!isThere) {
        // The person or the site has put something else there.
        if (now !== entry.before && now !== '') return false
        before.set(field, now)
        filled.add(field)
        fill(field, entry)
        if (valueOf(field) !== entry.value) return false
      }
      if (!before.has(field)) before.set(field, entry.before)
      entered.add(field)
      // The person is asked about these words, too, when they close the page.
      own.tesselwickGuest?.noteRestored(field)
      return true
    }
    const fillIn = () => {
      const fields = fieldsByName()
      left = left.filter((entry) => !isPutBack(fields.get(entry.field), entry))
      if (left.length && performance.now() < until) return void setTimeout(fillIn, LOOK_EVERY_MS / 4)
      look()
      // The person goes on where they were writing.
      const last = Array.from(filled).findLast((field) => !isChoice(field) && !isSelect(field))
      last?.focus()
      if (last && !isOfForm(last)) {
        const selection = last.ownerDocument.getSelection()
        selection?.selectAllChildren(last)
        selection?.collapseToEnd()
      }
      channel.send({ id, left })
    }
    fillIn()
  }

  const squashed = (text: string) => text.replace(/\s+/g, '')
  /** What the person changed in a text that may have been there before. */
  function newPart({ before: was, value }: FieldEntry): string {
    let start = 0
    while (start < was.length && was[start] === value[start]) start++
    let end = 0
    while (end < was.length - start && was.at(-1 - end) === value.at(-1 - end)) end++
    return squashed(value.slice(start, value.length - end))
  }
  const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  /** After Back, the browser itself puts back what was entered. */
  function isPutBackByBrowser(field: Field): boolean {
    if (load?.type !== 'back_forward' || !isOfForm(field)) return false
    if (isSelect(field)) return Array.from(field.options).some((option) => option.selected !== option.defaultSelected)
    return isChoice(field) ? field.checked !== field.defaultChecked : field.value !== field.defaultValue
  }
  /** The person may have gone on there. */
  function holds(field: Field, { value }: FieldEntry, part: string): boolean {
    const now = valueOf(field)
    return now === value || (!isChoice(field) && !isSelect(field) && squashed(now).includes(part))
  }
  let asking: ReturnType<typeof setTimeout> | undefined
  /** Many sites keep what is written while it is written, and show it again. */
  function findMissing({ entries, id }: EntriesAsked) {
    clearTimeout(asking)
    const since = performance.now()
    let isTold = false
    const find = () => {
      const fields = fieldsByName()
      const shown = squashed(
        rootsIn(document)
          .map((root) => ('body' in root ? root.body?.innerText : root.textContent) ?? '')
          .join(),
      )
      const left = entries.filter((entry) => {
        const field = fields.get(entry.field)
        const part = newPart(entry)
        if (!field || !holds(field, entry, part)) return part !== '' && !(part.length > LONG_TEXT && shown.includes(part))
        if (!entered.has(field) && isPutBackByBrowser(field)) {
          before.set(field, entry.before)
          entered.add(field)
          look()
        }
        return false
      })
      // What is in the page again no longer waits, so it has to be known from here.
      if (entered.size) tell()
      const hasWaited = document.readyState === 'complete' && performance.now() - since > ARRIVES_WITHIN_MS
      if (!left.length || (hasWaited && !isTold)) channel.send({ id, left })
      isTold ||= hasWaited
      if (left.length && performance.now() - since < LOOKS_FOR_MS) asking = setTimeout(find, LOOK_EVERY_MS)
      else if (left.length && !isTold) channel.send({ id, left })
    }
    find()
  }
  channel.onMessage((message) => {
    const asked = message as EntriesAsked
    if (asked.isPuttingBack) putBack(asked)
    else findMissing(asked)
  })
}
