import { z } from 'zod'
import { CapabilityFailure, defineCapability, type Capability } from '../../agent-tools/capabilities/capability.ts'

/** The capability through which an agent's scripts run browser commands in the tabs of their chat. */
export const BROWSER_SCRIPT_CAPABILITY = 'browser.run'

export const browserScriptCapability: Capability = defineCapability({
  name: BROWSER_SCRIPT_CAPABILITY,
  summary: 'Runs one `agent-browser` command in the tabs of this chat.',
  input: z.object({
    words: z.array(z.string()).min(1).describe('the words after `agent-browser`'),
    stdin: z.string().optional().describe('what the command reads on its standard input'),
  }),
  output: z.object({ exitCode: z.number(), stdout: z.string(), stderr: z.string() }),
  async run({ stdin, words }, { browser }) {
    if (!browser) throw new CapabilityFailure('this script was not started from a chat’s shell, and has no browser.')
    const { exitCode, stderr, stdout } = await browser(words, stdin)
    return { exitCode, stdout, stderr }
  },
  surfaces: { script: { positional: ['words'] } },
})
