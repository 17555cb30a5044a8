import { writeText } from '@tesselwick/desktop/page/write-text.ts'
import type { GuestEntry } from '../guest-entry.ts'
import type { CommandRoad } from './send-command.ts'

type Command = { method: string; params: object; frame: string | undefined }

/** How the agents' program empties a field in which it is about to write. */
const EMPTIES = /\.select\(\);\s*this\.value = '';/
const scriptIn = ({ params }: Command) => (params as { functionDeclaration?: string }).functionDeclaration ?? ''

/** The fields that are emptied with the next command. */
const waiting = new WeakMap<GuestEntry, Command>()

/**
 * Whether the command only empties a field for the text that the next one brings. It then waits for that: if the person began to write in
 * between, the text would be refused, and the field would stay empty.
 */
export function waitsForText(entry: GuestEntry, command: Command): boolean {
  if (command.method !== 'Runtime.callFunctionOn' || !EMPTIES.test(scriptIn(command))) return false
  waiting.set(entry, command)
  return true
}
export function takeWaiting(entry: GuestEntry): Command | undefined {
  const command = waiting.get(entry)
  waiting.delete(entry)
  return command
}

type Failure = { exception?: { description?: string } }

/** Empties a field and writes there in one step. `writeApart` does so for what isn't a text field, such as a date, once it is emptied. */
export const fillingRoad =
  (emptying: Command, road: CommandRoad, writeApart: () => Promise<unknown>): CommandRoad =>
  async (method, params, frame) => {
    if (method !== 'Input.insertText') return road(method, params, frame)
    const functionDeclaration = `function(text) {
      const isText = this.localName === 'textarea' || (this.localName === 'input' && /^(?:email|number|password|search|tel|text|url)$/.test(this.type))
      if (!isText || this.readOnly || this.disabled || text === '') return false
      this.focus()
      if (this.getRootNode().activeElement !== this) return false
      ;(${scriptIn(emptying)}).call(this)
      return (${String(writeText)})(this, text)
    }`
    const { text } = params as { text?: string }
    const given = { ...emptying.params, functionDeclaration, arguments: [{ value: text }], returnByValue: true, userGesture: true }
    const answer = (await road(emptying.method, given, emptying.frame)) as { result?: { value?: unknown } }
    if (answer.result?.value === true) return {}
    const emptied = (await road(emptying.method, emptying.params, emptying.frame)) as { exceptionDetails?: Failure }
    // The program would have heard why the element takes no text.
    const why = emptied.exceptionDetails?.exception?.description
    if (why !== undefined) throw new Error(`Nothing was typed: ${why.replace(/^Error: |\n.*/gs, '')}.`)
    return writeApart()
  }
