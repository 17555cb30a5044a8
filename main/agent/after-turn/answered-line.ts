import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import { withoutInlineThinking } from './inline-thinking.ts'

/** The line in the answer of a model that was asked for one, if there is any. Small models announce it first: "Sure, here it is:". */
export function answeredLine(answer: string): string | undefined {
  const lines = stripMarkdown(withoutInlineThinking(answer))
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => /[\p{L}\p{N}]/u.test(line))
  return lines.find((line) => !/[:：]$/.test(line)) ?? lines.at(0)
}
