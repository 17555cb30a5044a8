/*
 * Makes the two messages that a session begins with: the agent's instructions, and a description
 * of its surroundings. `getMessages` gathers the computer's facts, folders, apps and skills side
 * by side, puts them into words, and records the values in the metadata of the second message.
 * `sessionBaseline` stores both, and `currentEnvironment` can also be called alone to learn the
 * facts as they are now.
 */
import os from 'node:os'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Environment } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { MessageMetadata, SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import type { ModelTool } from '../../agent-tools/model-tools/model-tool.ts'
import { TOOLS_BY_NAME } from '../../agent-tools/model-tools/tool-set.ts'
import { reportsNothing } from '../../shell/changes/reports.ts'
import { folderVariables } from '../../shell/paths/folder-variables.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import type { Agent } from '../contracts.ts'
import { OWN_TEMP, PROGRAMS_NOT_UNDONE, VARIABLE_FOLDERS } from '../notes/texts/computer.ts'
import { runningModelText } from '../notes/texts/running-model.ts'
import { currentChatApps, currentSkills, grantedFolders } from './recorded-values.ts'
import { furtherCommands, imageOptions, skillsSource } from '../../base/turns/setup-sources.ts'
import { buildAppsContextText, foldersContextText, renderAvailableSkillsContext } from './start-context.ts'
import { getSystemInfoText, osName } from './system-info.ts'
import { systemPrompt } from './system-prompt.ts'

type AgentBasis = Pick<Agent, 'agentTools' | 'name'>

/** Sets up an agent's definition. `create` passes the name and tools to the function that makes the rest. */
function setupAgent({ agentTools, name }: AgentBasis) {
  // Listed once, so `tools` and `getTools()` give the same array. Tools added to `agentTools`
  // afterwards don't appear in it.
  const tools = Object.values(agentTools)
  return {
    create: <Made extends object>(
      construct: (basis: AgentBasis) => Made,
    ): Made & AgentBasis & { getTools: () => ModelTool[]; tools: ModelTool[] } => ({
      ...construct({ agentTools, name }),
      agentTools,
      getTools: () => tools,
      name,
      tools,
    }),
  }
}

/** Creates the agent that every chat and task uses. */
export function createAgent({
  agentTools = Object.fromEntries(TOOLS_BY_NAME),
  clock = () => new Date(),
}: { agentTools?: Agent['agentTools']; clock?: () => Date } = {}): Agent {
  return setupAgent({ agentTools, name: 'tesselwick' }).create(({ name }) => ({
    systemPrompt,
    async getMessages({ chatId, model, sessionId }) {
      // Read once, so that the system info text and both messages carry the same moment.
      const now = clock()
      // If one of these fails, the whole call fails and no message is made. The names on the left
      // must keep the order of the calls.
      const [environment, folders, apps, skills, reach, appsText, skillsText] = await Promise.all([
        currentEnvironment({ chatId, model, sessionId }),
        grantedFolders(chatId),
        currentChatApps(),
        currentSkills(),
        folderReach(chatId),
        buildAppsContextText(),
        skillsContextText(),
      ])
      const texts = [
        getSystemInfoText({ environment, startedAt: now }),
        runningModelText(model),
        foldersContextText(reach),
        appsText,
        skillsText,
      ]
      // Apps and skills without a value get no key at all, since `baselineRecorded` looks for the
      // message that has the key. An empty list still counts as a value and is recorded.
      const told = { folders, ...(apps && { apps }), ...(skills && { skills }) }
      // `baselineDue` expects one message of each role and calls the baseline half-written
      // otherwise. The instructions come first and so draw their id first, which matters because
      // `baselineInForce` sorts by id.
      return [
        createSystemMessage({ agentName: name, now, sessionId, text: systemPrompt() }),
        createContextMessage({ agentName: name, environment, now, sessionId, texts, told }),
      ]
    },
  }))
}

async function skillsContextText(): Promise<string | undefined> {
  const source = skillsSource()
  return source && renderAvailableSkillsContext(await source.listSkills(), source.renderSkillCatalog)
}

/** Returns the facts about the computer that a session is told. Later messages tell only those that changed. */
export async function currentEnvironment({ chatId, model, sessionId }: OfSession & { model: AIGatewayModel }): Promise<Environment> {
  // Commands and image options are undefined if nothing provides them, and their facts are then
  // left out below.
  const [computer, layout, commandsText, imageText] = await Promise.all([
    osName(),
    sessionLayout({ chatId, sessionId }),
    furtherCommands()?.(),
    imageOptions()?.(model),
  ])
  const variables = folderVariables(layout)
  // The inner pair is wrapped once more because `flatMap` removes one level, and
  // `Object.fromEntries` needs whole pairs. A folder whose variable has no value yields nothing.
  const folders = VARIABLE_FOLDERS.flatMap(({ fact, variable }) => (variables[variable] ? [[fact, variables[variable]]] : []))
  return {
    computer,
    platform: process.platform,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    homeFolder: os.homedir(),
    ...Object.fromEntries(folders),
    ...(layout.ownTemp !== undefined && OWN_TEMP),
    ...(reportsNothing() && PROGRAMS_NOT_UNDONE),
    ...(commandsText !== undefined && { commands: commandsText }),
    ...(imageText !== undefined && { imageOptions: imageText }),
  }
}

type Start = { agentName: string; now: Date; sessionId: SessionId }

/**
 * Creates the message that tells the agent about its surroundings, in the role of the person. `told` is recorded as what the agent knows.
 */
function createContextMessage({
  environment,
  texts,
  told,
  ...start
}: Start & {
  environment: Environment
  texts: readonly (string | undefined)[]
  told: Pick<MessageMetadata, 'apps' | 'folders' | 'skills'>
}): SessionMessage {
  // Missing and blank texts leave no gap: "a ", undefined and "b" become "a" and "b" with one
  // empty line between them.
  const text = texts.flatMap((each) => each?.trim() || []).join('\n\n')
  return startMessage({ ...start, text, more: { ...told, environment, realRole: 'user' } })
}

/**
 * The text must stay exactly as `systemPrompt` returned it. `baselineDue` compares the stored text
 * with the current prompt, so even trimming it here could make each request write a new baseline.
 */
const createSystemMessage = ({ text, ...start }: Start & { text: string }): SessionMessage =>
  startMessage({ ...start, text, more: { realRole: 'system' } })

/**
 * Both messages are stored as `session-context`; `realRole` in `more` decides the role in which
 * `wordsOf` sends them. `more` is spread first, so it can't replace the name, time or session.
 */
function startMessage({ agentName, more, now, sessionId, text }: Start & { more: Partial<MessageMetadata>; text: string }): SessionMessage {
  // Drawn once, because the part has to name the message that it belongs to.
  const messageId = StoreId.newMessageId()
  return {
    id: messageId,
    role: 'session-context',
    metadata: { ...more, agentName, createdAt: now, sessionId },
    parts: [
      { type: 'text', text, state: 'done', metadata: { id: StoreId.newPartId(), createdAt: now, endedAt: now, messageId, sessionId } },
    ],
  }
}
