import type { WordNode } from 'just-bash'

/** A word of a script as it reads: without its quotes, and with its variables by name. Nothing where only running it would tell. */
export function wordText({ parts }: Pick<WordNode, 'parts'>): string | undefined {
  const texts = parts.map((part): string | undefined => {
    switch (part.type) {
      case 'Literal':
      case 'SingleQuoted':
      case 'Escaped':
        return part.value
      case 'DoubleQuoted':
        return wordText(part)
      case 'ParameterExpansion':
        return part.operation ? undefined : `\${${part.parameter}}`
      case 'TildeExpansion':
        return part.user === null ? '~' : undefined
      default:
        return undefined
    }
  })
  return texts.includes(undefined) ? undefined : texts.join('')
}
