import { parseArgs, type ParseArgsOptionsConfig } from 'node:util'
import { captureFor } from '../../base/capture-exception.ts'

const captureException = captureFor('script-runner')

/**
 * Separates a runner's own options from unknown ones, which the caller passes on unchanged. Everything after the script's path belongs to
 * the script.
 */
export function parseScriptRunnerArgs<Options extends ParseArgsOptionsConfig>(
  command: string,
  args: readonly string[],
  options: Options,
  captureUnknown = true,
) {
  const parsed = parseArgs({ args: [...args], options, allowPositionals: true, strict: false, tokens: true })
  const firstPositional = parsed.tokens.findIndex(({ kind }) => kind === 'positional')
  const before = firstPositional < 0 ? parsed.tokens : parsed.tokens.slice(0, firstPositional)
  const unknown = before.flatMap((token) => (token.kind === 'option' && !Object.hasOwn(options, token.name) ? [token] : []))
  if (captureUnknown && unknown.length > 0)
    captureException(new Error('Unrecognized options ignored'), { data: { command, options: unknown.map(({ rawName }) => rawName) } })
  return {
    ...parsed,
    unknownFlags: unknown.map(({ inlineValue, rawName, value }) => (inlineValue ? `${rawName}=${String(value)}` : rawName)),
  }
}
