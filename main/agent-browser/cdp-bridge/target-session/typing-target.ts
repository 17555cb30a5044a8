import { CdpRefusal, type CdpParams } from '../cdp-messages.ts'

// The program leads the keyboard to an element, empties it and types, and looks at none of it: what it is told to put into a heading
// would go into the field before, and what it is told to put into a list would leave that without a choice.

const FOCUSES = 'function() { this.focus(); }'
const EMPTIES = "this.value = '';"

/** It runs in the page, so it uses nothing from outside itself. */
function focusOnly(this: HTMLElement) {
  const focused = () => {
    let at = document.activeElement
    while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement
    return at
  }
  const before = focused()
  // A page may lead on to a field that it has only just made, or to the one that had the keyboard.
  let isReached = false
  const reach = () => {
    isReached = true
  }
  this.addEventListener('focus', reach, true)
  this.focus()
  this.removeEventListener('focus', reach, true)
  if (isReached || focused() !== before || this.matches(':focus')) return
  const writing = this.isContentEditable ? this.closest<HTMLElement>('[contenteditable]:not([contenteditable=false])') : null
  writing?.focus()
  if (writing?.matches(':focus')) return
  const name = this.localName
  throw new Error(
    this.matches(':disabled')
      ? `this <${name}> is disabled`
      : `a <${name}> can't have the keyboard. Name the field itself, by its ref in a snapshot`,
  )
}

function refuseToEmpty(this: HTMLInputElement) {
  const other: Record<string, string> = { select: 'select', checkbox: 'check', radio: 'check', file: 'upload' }
  const kind = this.localName === 'input' ? this.type : this.localName
  const instead = other[kind] ?? (/^(?:button|submit|reset|image)$/.test(kind) ? 'click' : undefined)
  if (instead) throw new Error(`this element (${kind}) takes no text. Use \`agent-browser ${instead}\``)
  if (this.readOnly) throw new Error('this field is read-only. A click on it may bring up what fills it')
}

/** The program's call of a function on an element it types into, which then fails where it could type nothing there. */
export function typingChecked(method: string, params: CdpParams): CdpParams | undefined {
  const { functionDeclaration: asked } = params
  if (method !== 'Runtime.callFunctionOn' || typeof asked !== 'string') return undefined
  if (asked === FOCUSES) return { ...params, functionDeclaration: String(focusOnly) }
  if (!asked.includes(EMPTIES)) return undefined
  return { ...params, functionDeclaration: `function() { (${String(refuseToEmpty)}).call(this); (${asked}).call(this) }` }
}

/** The program takes a function that failed for one that went well. */
export function refuseFailedTyping(answer: unknown): void {
  const { exceptionDetails } = (answer ?? {}) as { exceptionDetails?: { exception?: { description?: string } } }
  const [, why] = /^Error: (.*)/.exec(exceptionDetails?.exception?.description ?? '') ?? []
  if (why !== undefined) throw new CdpRefusal(`Nothing was typed: ${why}.`)
}
