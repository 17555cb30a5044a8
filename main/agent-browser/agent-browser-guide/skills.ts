import type { ShellCommandResult } from '../../shell/contracts.ts'
import { refusal } from '../command/refusal.ts'
import { agentBrowserGuide, agentBrowserReferences } from './guide.ts'

const USAGE = 'Usage: agent-browser skills get core --ref <ref>'
const LISTED =
  'core  The guide to agent-browser in this app. Run `agent-browser skills get core`, with --ref <name> for one of its references or --full for all of them.\n'

/** Answers `agent-browser skills` in the program's place, so that the text covers how this app differs. */
export async function skills(words: readonly string[]): Promise<ShellCommandResult> {
  const operands: string[] = []
  const refs: string[] = []
  let full = false
  for (let at = 0; at < words.length; at++) {
    const word = words[at]
    if (word === '--ref') {
      const name = words[++at] as string | undefined
      if (name === undefined) return failed(`--ref needs a value. ${USAGE}`)
      refs.push(name)
    } else if (word.startsWith('--ref=')) refs.push(word.slice('--ref='.length))
    else if (word === '--full') full = true
    else if (!word.startsWith('-')) operands.push(word)
  }
  const [action = 'list', ...names] = operands
  if (action === 'list') return printed(LISTED)
  if (action !== 'get' || names.join() !== 'core')
    return failed('only `skills get core` is available in this app; the other skills describe running agent-browser somewhere else.')
  if (!refs.length) return printed(await agentBrowserGuide(full))
  if (full) return failed(`--ref cannot be combined with --full. ${USAGE}`)
  const found = await agentBrowserReferences(refs)
  return 'error' in found ? failed(`${found.error}.`) : printed(found.text)
}

const printed = (stdout: string): ShellCommandResult => ({ exitCode: 0, stdout, stderr: '' })
export const failed = (text: string): ShellCommandResult => ({ exitCode: 1, stdout: '', stderr: refusal(text) })
