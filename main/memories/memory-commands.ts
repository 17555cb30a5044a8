import path from 'node:path'
import { findSecrets } from '@tesselwick/shared/secrets.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { z } from 'zod'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { CapabilityFailure, defineCapability } from '../agent-tools/capabilities/capability.ts'
import { unsandboxedOperandRefusal } from '../shell/paths/refusals.ts'
import { shellPath } from '../shell/paths/spelling.ts'
import { requireTurn } from '../shell/processes/left/turn-of-call.ts'
import { recordMemoryChange } from '../base/turns/setup-changes.ts'
import { listMemories, memoryNamed, saveMemory } from './memories.ts'
import { MemoryNameSchema, type Memory } from './memory.ts'

const HEADLINE_LENGTH = 80

/** Returns the first line of a memory without Markdown marks. */
function headline({ isUnread, text }: Pick<Memory, 'isUnread' | 'text'>): string {
  if (isUnread) return "(its file can't be read now)"
  const line = text.split('\n')[0].replace(/^[#>*\-\s]+/, '')
  return line.length > HEADLINE_LENGTH ? `${startOfText(line, HEADLINE_LENGTH)}…` : line
}

const memorySave = defineCapability({
  name: 'memory.save',
  summary: 'Keeps one fact about the user for every chat, under a name. A save under a name that is there replaces that memory.',
  input: z.object({ name: z.string(), text: z.string().default('') }),
  output: z.string(),
  where: { roles: ['chat'], roleRefusal: 'a task only reads memory. Name what is worth keeping in your report.' },
  async run({ name: given, text }, { chatId, layout }) {
    const name = MemoryNameSchema.safeParse(given)
    if (!name.success) {
      const why = name.error.issues[0]?.message
      throw new CapabilityFailure(`save: "${given}" is not a name a memory can have.${why ? ` ${why}` : ''}`)
    }
    if (!text.trim()) throw new CapabilityFailure('save: the memory is required, on stdin through a quoted heredoc.')
    const secrets = [...new Set(findSecrets(text).map(({ label }) => label))]
    if (secrets.length) {
      throw new CapabilityFailure(
        `save: not saved, it has a secret in it (${secrets.join(', ')}). A memory never keeps a key or password: save the fact without it. A service's key belongs to its app (\`tesselwick app new\`).`,
      )
    }
    const dir = memoryFolder()
    // Check the rules, because the folder may be a link, even one made by an agent.
    const refusal = layout && unsandboxedOperandRefusal(layout, shellPath(path.join(dir, `${name.data}.md`)), 'write')
    if (refusal) throw new CapabilityFailure(`save: ${refusal}`)
    const before = (await memoryNamed(dir, name.data))?.text ?? null
    requireTurn('setup')
    const { memory, replaced } = saved(() => saveMemory(dir, { chat: chatId, name: name.data, text }))
    recordMemoryChange(memory.name, { after: memory.text, before })
    return `${replaced ? 'Replaced' : 'Saved'} "${memory.name}": ${headline(memory)}`
  },
  text: (said) => said,
  surfaces: { cli: { words: ['memory', 'save'], positional: ['name'], stdin: 'text' } },
})

/** These error messages are written for the agent. */
function saved<Answer>(save: () => Answer): Answer {
  try {
    return save()
  } catch (error) {
    throw error instanceof Error && !('code' in error) ? new CapabilityFailure(`save: ${error.message}`) : error
  }
}

const ListedMemorySchema = z.object({ name: z.string(), headline: z.string(), saved: z.string() })

const memoryList = defineCapability({
  name: 'memory.list',
  summary: 'Everything you remember about the user, the newest first.',
  input: z.object({}),
  output: z.array(ListedMemorySchema),
  run: async () =>
    (await listMemories(memoryFolder())).map((memory) => ({
      name: memory.name,
      headline: headline(memory),
      saved: new Date(memory.at).toISOString().slice(0, 'yyyy-mm-dd'.length),
    })),
  text: (memories) =>
    memories.length
      ? memories.map((memory) => `  ${memory.saved}  ${memory.name}: ${memory.headline}`).join('\n')
      : 'Nothing is remembered yet.',
  surfaces: { cli: { words: ['memory', 'list'] }, script: {} },
})

const memoryShow = defineCapability({
  name: 'memory.show',
  summary: 'One memory, whole.',
  input: z.object({ name: z.string() }),
  output: z.string(),
  async run({ name }) {
    const memory = await memoryNamed(memoryFolder(), name)
    if (!memory) throw new CapabilityFailure(`show: nothing is remembered under "${name}". \`tesselwick memory list\` names what is.`)
    if (memory.isUnread) throw new CapabilityFailure(`show: the file of "${name}" can't be read now. It isn't forgotten; try again later.`)
    return memory.text
  },
  text: (memory) => memory,
  surfaces: { cli: { words: ['memory', 'show'], positional: ['name'] } },
})

export const memoryCapabilities = [memorySave, memoryList, memoryShow]
