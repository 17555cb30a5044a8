/*
 * Decides whether a folder or app that the agent names is already open, can be asked for on a
 * card, or has to be refused. The tool's execute hands the target to folderToAsk or appToAsk, and
 * both answer with a Decided without raising a card themselves. Only execute then records an ask
 * or runs the macOS step, which can still turn an allowed target into an asked one. Refusals
 * travel as ok results, so the model reads their message through textOf like any other answer.
 */
import os from 'node:os'
import path from 'node:path'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { withoutDataVolume } from '@tesselwick/shared/host-path-within.ts'
import { ok } from '@tesselwick/shared/result.ts'
import type { ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import {
  AskPermissionInputSchema,
  AskPermissionOutputSchema,
  type AskPermissionOutput,
} from '@tesselwick/workspace/lib/agent-tools/tools/ask-permission.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionRole } from '../../shell/contracts.ts'
import { MAX_PATH_LENGTH } from '../../shell/file-system/file-error.ts'
import { linkTargetMapper, shellPathIn } from '../../shell/paths/layout.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { hostPathOf, shellPath } from '../../shell/paths/spelling.ts'
import { chatAsks } from '../asks/chat-asks.ts'
import { macosAppCard, macosFolderCard } from '../asks/macos-cards.ts'
import { askedApps, macAccess } from '../asks/services.ts'
import type { PermissionAsker } from '../asks/raise-asks.ts'
import { callerRole } from '../capabilities/availability.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { statsAt } from '../../permissions/places/host-paths.ts'
import { folderAsk } from '../../permissions/rules/folder-refusals.ts'
import { modelTool } from './model-tool.ts'
import { APPS_ARE_THE_CHATS } from './role-refusal.ts'

const DESCRIPTION = `Asks the user to let you use a folder or an app on their computer that is not open to you yet. They see a card, and your turn ends on it; you are woken with a note when they answer.

- Ask only for what the work needs, when it needs it. What a refusal names is what to ask for.
- Name a folder by its full path. For one file, name the file: the card asks for its folder.
- After a "not now", go on without it and say what you skipped. Ask again only if a later message of theirs wants it.`

/**
 * The two deciders share this shape, so execute needs to know nothing about folders or apps after
 * its first line. The macOS card is a callback because it needs the asker, which execute builds
 * only once nothing was refused.
 */
type Decided =
  | Extract<AskPermissionOutput, { state: 'refused' }>
  /** When macOS itself keeps the app out, `macos` raises a card for that and returns what the card is for. */
  | { state: 'allowed'; target: string; macos?: (asker: PermissionAsker) => Promise<string | undefined> }
  | { state: 'ask'; target: string }

export const AskPermission = modelTool(
  defineCapability({
    name: 'permissions.ask',
    summary: 'Asks the user for a folder or an app on their computer.',
    input: AskPermissionInputSchema,
    surfaces: {
      tool: {
        name: TOOL_NAMES.askPermission,
        description: DESCRIPTION,
        readOnly: false,
        output: AskPermissionOutputSchema,
        // This covers deciding and recording the ask. The user's answer comes later, as a note
        // that wakes the agent.
        timeoutMs: () => 30_000,
        async execute({ chatId, input: { kind, reason, target }, partId, sessionId }): Promise<ToolResult<AskPermissionOutput>> {
          const decided =
            kind === 'folder' ? await folderToAsk(chatId, target) : await appToAsk(chatId, target, callerRole(chatId, sessionId))
          if (decided.state === 'refused') return ok(decided)
          const asker = { chatId, partId, reason, sessionId }
          if (decided.state === 'ask') {
            await chatAsks().recordAsk({ asker, kind, target: decided.target })
            return ok({ state: 'asked', target: decided.target })
          }
          // Undefined means that no macOS card is up, either because there is no callback or
          // because it had nothing to raise. Any returned string changes the state to asked and
          // becomes the target shown.
          const kept = await decided.macos?.(asker)
          return ok(kept === undefined ? { state: 'allowed', target: decided.target } : { state: 'asked', target: kept })
        },
        toModelOutput: ({ output }) => ({ type: 'text', value: textOf(output) }),
      },
    },
  }),
)

function textOf(output: AskPermissionOutput): string {
  if (output.state === 'refused') return output.message
  const shown = JSON.stringify(shellPath(output.target))
  return output.state === 'allowed'
    ? `${shown} is open to you already; no card was shown. Go on with it.`
    : `A card asking the user for ${shown} is in the conversation. Your turn ended on it: you will be woken with a note when they answer. Do not poll, and do not look for another way in.`
}

/** Returns the folder for a card that opens what the agent named, or why there can be no such card. */
async function folderToAsk(chatId: ChatId, typed: string): Promise<Decided> {
  const given = typed.trim()
  if (given.length > MAX_PATH_LENGTH) return { state: 'refused', message: `No folder has a path of ${given.length} characters.` }
  const home = os.homedir()
  const expanded = expandHomePath(given, home)
  // An unchanged string had no home prefix to expand, so it is taken as the shell's spelling and
  // translated. An expanded one already is a host path and must not be translated again.
  const spelled = expanded === given ? hostPathOf(given) : expanded
  // This has to come before path.resolve, which would silently complete a relative path with this
  // process's working directory.
  if (!path.isAbsolute(spelled))
    return { state: 'refused', message: `${JSON.stringify(given)} is not a full path. Ask for the folder by its full path.` }
  const named = withoutDataVolume(path.resolve(spelled), process.platform)
  const layout = await sessionLayout({ chatId })
  // Without a mapper, or when it has nothing for this path, both names are the same and
  // isComputers below is false.
  const own = linkTargetMapper(layout)?.(named) ?? named
  // A chat has a temporary folder of its own. It can ask for a folder inside the computer's temporary folder, but not for all of that.
  const isComputers = own !== named && !statsAt(own) && statsAt(named) !== undefined
  // Only direct children that aren't directories are stopped. If /tmp is one of the names,
  // /tmp/a.txt is refused because its folder would be the whole of /tmp, while /tmp/work/a.txt
  // goes on, as its folder is /tmp/work.
  if (isComputers && !statsAt(named)?.isDirectory() && TEMP_NAMES.some((name) => path.dirname(named) === name))
    return {
      state: 'refused',
      message: `${JSON.stringify(named)} lies among the computer's own temporary files. Have the user attach it, or name it in a message.`,
    }
  // The chat's own place wins if something exists there, and also if neither place exists.
  const hostPath = isComputers ? named : own
  const asked = folderAsk({ hostPath, rules: layout.rules, shown: (shown) => JSON.stringify(shellPathIn(layout, shown)) })
  if ('refusal' in asked) {
    const { inSettings, refusal, why } = asked
    // The optional fields are left out rather than set to undefined or false.
    return { state: 'refused', message: refusal, ...(inSettings && { inSettings }), ...(why !== undefined && { why }) }
  }
  // The target is the folder that folderAsk chose, which for a file differs from the path that was
  // named.
  if (!asked.allowed) return { state: 'ask', target: asked.folder }
  return {
    state: 'allowed',
    target: shellPathIn(layout, hostPath),
    ...(macAccess() && { macos: (asker) => macosFolderCard(asker, hostPath) }),
  }
}

/** Returns the app that a card asks for, or why there can be no such card. */
async function appToAsk(chatId: ChatId, given: string, role: SessionRole): Promise<Decided> {
  // Without macAccess the lookup gives undefined, so the agent gets the same refusal as for an
  // unknown app.
  const mac = macAccess()
  const bundleId = await mac?.appBundleId(given)
  if (!mac || !bundleId) return { state: 'refused', message: `No app called ${JSON.stringify(given)} is on this computer.` }
  // Checked before the app's level, so an app that has a server never gets a card, whatever its
  // level is.
  const served = mac.servedApp(bundleId)
  if (served) return { state: 'refused', message: servedElsewhere(served, role) }
  const app = { bundleId, name: given }
  const level = await mac.appLevel(chatId, app)
  if (level === 'ask') return { state: 'ask', target: given }
  // The name is passed on only if macosAppCard gives something truthy, which makes execute report
  // asked instead of allowed.
  if (level === 'allow') return { state: 'allowed', target: given, macos: async (asker) => (await macosAppCard(asker, app)) && given }
  const message = (await mac.appRefusal(chatId, app)) ?? ''
  // Both refusals carry the same message. Only the one that doesn't come from this chat sets
  // inSettings, since a "not now" can be taken back by a message here.
  return (await mac.appDenied(chatId, app))
    ? { state: 'refused', message, why: 'You said not now to this app in this chat. If you want it used after all, say so.' }
    : { state: 'refused', message, inSettings: true, why: `You turned off ${given} in Settings.` }
}

/**
 * Only the chat role is told to set the app up and connect it; other roles get the shared sentence
 * instead. The command has a fixed fallback for when askedApps returns nothing.
 */
function servedElsewhere({ name, server }: { name: string; server: string }, role: SessionRole): string {
  const command = askedApps()?.command ?? 'tesselwick app'
  const next = role === 'chat' ? `\`${command} catalog ${server}\` has its set-up line, then connect_app.` : APPS_ARE_THE_CHATS
  return `${name} is an app in Apps rather than something to ask for here. Use it with \`${command} call ${server}\`; if it isn't connected, ${next}`
}
