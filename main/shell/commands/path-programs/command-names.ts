import type { SimpleCommandNode } from 'just-bash'
import { allScriptNodes, isSimpleCommand } from '../../script-nodes.ts'

/** Calls back for every command in a script whose name starts with plain text, including those in substitutions. */
export function forEachCommandName(script: object | undefined, visit: (name: string, command: SimpleCommandNode) => void): void {
  for (const command of allScriptNodes(script).filter(isSimpleCommand)) {
    const first = command.name?.parts[0]
    if (first?.type === 'Literal') visit(first.value, command)
  }
}
