import { parseAgentBrowserArgs } from './invocation.ts'

type TypedText = { clear: boolean; selector?: string; text: string; delay?: string }

export function typedText(args: readonly string[]): TypedText | undefined {
  const { subArgs, subcommand } = parseAgentBrowserArgs(args)
  const words = subArgs.slice(1).map(({ value }) => value)
  if (subcommand === 'keyboard') return words[0] === 'type' ? { clear: false, text: words.slice(1).join(' ') } : undefined
  const [selector, ...rest] = words
  if (subcommand !== 'type' || selector === undefined) return undefined
  const end = rest.indexOf('--')
  const options = end < 0 ? rest : rest.slice(0, end)
  const typed: string[] = []
  let clear = false
  let delay: string | undefined
  for (let at = 0; at < options.length; at++) {
    if (options[at] === '--clear') clear = true
    else if (options[at] === '--delay') {
      delay = options[++at]
      if (!/^\d+$/.test(delay ?? '')) return undefined
    } else typed.push(options[at])
  }
  const text = [...typed, ...(end < 0 ? [] : rest.slice(end + 1))].join(' ')
  return { clear, selector, text, ...(delay !== undefined && { delay }) }
}
