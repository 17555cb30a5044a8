/*
 * Collects the nodes of a parsed script into one flat list, which the two type guards narrow to
 * statements or simple commands.
 */
import type { ScriptNode, SimpleCommandNode, StatementNode } from 'just-bash'

type Node = StatementNode | SimpleCommandNode | { type: string }

/** Returns every node of a script, including those nested in substitutions, cases and functions. */
export function allScriptNodes(script: ScriptNode): Node[] {
  const nodes: Node[] = []
  // `pop` takes the newest entry, so nodes don't come in script order. Objects aren't remembered,
  // so the script must have no cycles.
  const waiting: unknown[] = [script]
  while (waiting.length) {
    const one = waiting.pop()
    if (typeof one !== 'object' || one === null) continue
    if ('type' in one) nodes.push(one as Node)
    for (const inside of Object.values(one)) waiting.push(inside)
  }
  return nodes
}

export const isStatement = (node: Node): node is StatementNode => node.type === 'Statement'
export const isSimpleCommand = (node: Node): node is SimpleCommandNode => node.type === 'SimpleCommand'
