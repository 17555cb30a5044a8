/*
 * Checks that the texts a model gets with a request, from the system prompt to tool descriptions
 * and notes, name only tools and commands that `canUse` accepts at that moment. Both tests search
 * the texts with the same pattern. The installed capabilities are state shared by the whole
 * process, so each test starts from the same set and leaves an empty one behind.
 */
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { DATA_PART_SAMPLES } from '@tesselwick/workspace/lib/session-message/data-parts/samples.fixture.ts'
import type { DataPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { installEveryAbility } from '../../agent-tools/capabilities/abilities.fixture.ts'
import { canUse, type Ability } from '../../agent-tools/capabilities/abilities.ts'
import { installCapabilities } from '../../agent-tools/capabilities/registry.ts'
import { createChatCapabilities } from '../../agent-tools/chat-commands/chat-capabilities.ts'
import { TOOLS } from '../../agent-tools/model-tools/tool-set.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import type { ModelClient } from '../../providers/clients/client-maker.ts'
import { modelNotesOf } from '../notes/model-notes.ts'
import { systemPrompt } from './system-prompt.ts'
import { getSystemInfoText } from './system-info.ts'
import { turnRequest } from './turn-request.ts'

beforeEach(() => {
  setWorkspaceConfig({} as WorkspaceConfig)
  // Like when the app starts.
  installCapabilities([...Object.values(TOOLS).map(({ capability }) => capability), ...createChatCapabilities({} as never)])
})
afterEach(() => {
  setWorkspaceConfig(undefined)
  installCapabilities([])
})

/**
 * A command counts only if a space, line break or backtick follows its word: "tesselwick task`"
 * matches, "tesselwick task." doesn't.
 */
const NAMED = new RegExp(`\\b(?:${Object.values(TOOL_NAMES).join('|')})\\b|tesselwick [a-z]+(?=[\\s\`])|agent-browser`, 'g')
/** Words that are also names, and commands that every build of the program has. */
const PLAIN = new Set(['choose', 'unavailable', 'tesselwick help', 'tesselwick command'])
const namedIn = (text: string) => Array.from(new Set(text.match(NAMED) ?? [])).filter((name) => !PLAIN.has(name)) as Ability[]

/**
 * Offers every tool to `turnRequest` and returns those that the request kept, so a tool without
 * its ability should be missing here.
 */
async function toolsOfRequest() {
  const of = { chatId: 'a' as ChatId, sessionId: StoreId.newSessionId() }
  const aiSDKModel = { provider: 'openai', modelId: 'm' } as ModelClient
  const { tools } = await turnRequest({ ...of, aiSDKModel, model: listedModel('gpt-6'), tools: Object.values(TOOLS) })
  return tools
}

/** What any chat can be told, even if a room doesn't exist yet. */
const NOTES = ['messageGap', 'skillMentions', 'environmentChange', 'actions', 'attachments', 'jobEvent', 'modelChange'] as const

test('a request only mentions tools and commands that the agent has', async () => {
  const tools = await toolsOfRequest()
  const notes = NOTES.flatMap((name) => {
    const data = name === 'environmentChange' ? { platform: 'darwin', computer: 'Mac' } : DATA_PART_SAMPLES[name]
    return modelNotesOf({ type: `data-${name}`, data, metadata: {} } as unknown as DataPart, { shellPath: (path) => path })
  })
  // The texts are joined by line breaks below, so that a command at the very end of one still has
  // the whitespace that `NAMED` asks for.
  const told = [
    systemPrompt(),
    ...['darwin', 'linux', 'win32'].map((platform) => getSystemInfoText({ environment: { platform }, startedAt: new Date() })),
    ...Object.values(tools).map(({ description }) => (typeof description === 'string' ? description : '')),
    ...notes,
  ]
  expect(namedIn(told.join('\n')).filter((name) => !canUse(name))).toEqual([])
  expect(Object.keys(tools).filter((name) => !canUse(name as Ability))).toEqual([])
  expect(Object.keys(tools)).not.toContain(TOOL_NAMES.connectApp)
  // Guards the first expectation: if `NAMED` stopped matching anything, its list would be empty
  // and it would pass without having checked a name.
  expect(namedIn(systemPrompt())).toContain(TOOL_NAMES.bash)
})

// The prompt has to be read once before the abilities are installed, because only the difference
// is compared. Any further name that appears with them fails the test too.
test('what a room provides is mentioned from then on', () => {
  const before = namedIn(systemPrompt())
  installEveryAbility()
  const added = namedIn(systemPrompt()).filter((name) => !before.includes(name))
  expect(added.toSorted()).toEqual([TOOL_NAMES.connectApp, 'tesselwick task'])
})
