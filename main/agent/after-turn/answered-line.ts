import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import { withoutInlineThinking } from './inline-thinking.ts'

/** Returns the line that a model was asked for, if its answer has one. Small models announce it first: "Sure, here it is:". */
export function answeredLine(answer: string): string | undefined {
  const lines = stripMarkdown(withoutInlineThinking(answer))
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => /[\p{L}\p{N}]/u.test(line))
  return lines.find((line) => !/[:：]$/.test(line)) ?? lines.at(0)
}
