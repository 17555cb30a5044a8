import type { CommandNode, ScriptNode, SimpleCommandNode, StatementNode, WordNode } from 'just-bash'

/** Calls back for every command in a script whose name starts with plain text, including those in substitutions. */
export function forEachCommandName(
  script: Pick<ScriptNode, 'statements'>,
  visit: (name: string, command: SimpleCommandNode) => void,
): void {
  const inStatements = (statements: readonly StatementNode[]) => {
    for (const { pipelines } of statements) for (const { commands } of pipelines) commands.forEach(inCommand)
  }
  const inWord = (parts: WordNode['parts']): void => {
    for (const part of parts) {
      if (part.type === 'CommandSubstitution') inStatements(part.body.statements)
      else if (part.type === 'DoubleQuoted') inWord(part.parts)
    }
  }
  const inCommand = (command: CommandNode): void => {
    switch (command.type) {
      case 'SimpleCommand': {
        const first = command.name?.parts[0]
        if (first?.type === 'Literal') visit(first.value, command)
        return command.args.forEach(({ parts }) => inWord(parts))
      }
      case 'While':
      case 'Until':
        inStatements(command.condition)
        return inStatements(command.body)
      case 'For':
      case 'CStyleFor':
      case 'Group':
      case 'Subshell':
        return inStatements(command.body)
      case 'FunctionDef':
        return inCommand(command.body)
      case 'If':
        for (const { body, condition } of command.clauses) {
          inStatements(condition)
          inStatements(body)
        }
        return inStatements(command.elseBody ?? [])
    }
  }
  inStatements(script.statements)
}
