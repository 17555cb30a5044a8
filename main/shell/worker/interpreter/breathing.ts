import { setImmediate as nextTurn } from 'node:timers/promises'
import { parse, type CommandNode, type ScriptNode, type StatementNode } from 'just-bash'
import { BREATHE_COMMAND } from './run-words.ts'
import { visit } from './syntax.ts'

// All shells share one thread, and the interpreter gives it up only where a command waits for something. A loop of
// nothing but the shell's own words would keep it from every chat, and even from hearing that it should stop.

const LOOPS = new Set<unknown>(['CStyleFor', 'For', 'Until', 'While'] satisfies CommandNode['type'][])
/** Hands the last status on, which must not end a script that ends at its first failure. */
const [breath] = parse(`${BREATHE_COMMAND} $? && :`).statements

const MAX_HELD_MS = 50
let heldSince = Date.now()

/** Has each loop of the script begin a turn with a breath once the thread was held long; a command in every turn would slow it a hundredfold. */
export function letLoopsBreathe(script: ScriptNode): ScriptNode {
  visit(script, (node) => {
    if (!LOOPS.has(node['type'])) return
    const body = node['body'] as StatementNode[]
    Object.defineProperty(node, 'body', { get: () => (Date.now() - heldSince > MAX_HELD_MS ? [breath, ...body] : body) })
  })
  return script
}

/** Lets all else that waits for this thread have its turn. */
export async function breathe(): Promise<void> {
  await nextTurn()
  heldSince = Date.now()
}
