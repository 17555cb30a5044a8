import type { WordNode } from 'just-bash'

/** Returns a script's word without its quotes and with variables by name. Returns nothing if only running the script would tell. */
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
