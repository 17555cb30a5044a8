import { parse, type CommandNode, type StatementNode, type WordNode } from 'just-bash'
import type { Sources } from './sources.ts'

/** Adds the apps that a command calls. Ignores calls inside substitutions. */
export function appsCalled(command: string, { apps }: Pick<Sources, 'apps'>): void {
  if (!command.includes('call')) return
  const inStatements = (statements: readonly StatementNode[]): void => {
    for (const { pipelines } of statements) for (const { commands } of pipelines) commands.forEach(inCommand)
  }
  const inCommand = (node: CommandNode): void => {
    switch (node.type) {
      case 'SimpleCommand': {
        const words = [node.name, ...node.args].slice(0, 4).map((word) => word && wordText(word))
        const [app, call, slug] = words[0] === 'tesselwick' ? words.slice(1) : words
        if (app === 'app' && call === 'call' && slug && slug !== '?') apps.add(slug)
        return
      }
      case 'While':
      case 'Until':
        inStatements(node.condition)
        return inStatements(node.body)
      case 'For':
      case 'CStyleFor':
      case 'Group':
      case 'Subshell':
        return inStatements(node.body)
      case 'FunctionDef':
        return inCommand(node.body)
      case 'If':
        for (const { body, condition } of node.clauses) inStatements([...condition, ...body])
        return inStatements(node.elseBody ?? [])
    }
  }
  try {
    inStatements(parse(command).statements)
  } catch {
    // The shell couldn't parse the command either, so it called nothing.
  }
}

/** The text of a literal word. Undefined for a word whose value is only known when the command runs. */
function wordText({ parts }: Pick<WordNode, 'parts'>): string | undefined {
  const texts = parts.map((part) => {
    if (part.type === 'Literal' || part.type === 'SingleQuoted') return part.value
    return part.type === 'DoubleQuoted' ? wordText(part) : undefined
  })
  return texts.includes(undefined) ? undefined : texts.join('')
}
