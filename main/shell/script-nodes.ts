import type { SimpleCommandNode, StatementNode } from 'just-bash'

type Node = { type: string; [member: string]: unknown }

/**
 * Walks a script, or a part of one, in its order, including what is nested in substitutions, cases and functions. What the caller changes in
 * a node is walked as changed.
 */
export function* allScriptNodes(script: object | undefined): Generator<Node, undefined> {
  const waiting: unknown[] = [script]
  while (waiting.length) {
    const one = waiting.pop()
    if (typeof one !== 'object' || one === null) continue
    if ('type' in one) yield one as Node
    for (const inside of Object.values(one).reverse()) waiting.push(inside)
  }
}

export const isStatement = (node: Node): node is Node & StatementNode => node.type === 'Statement'
export const isSimpleCommand = (node: Node): node is Node & SimpleCommandNode => node.type === 'SimpleCommand'
