import { BashOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { AppInfo } from '../../../../src/shared/apps/manifest.ts'
import { guideDigest } from '../../../agent-tools/bash-call/guides-shown.ts'
import type { GateAnswer, Guide } from '../../../agent-tools/capabilities/capability.ts'
import { enclosed } from '../../../base/turns/system-note.ts'
import { baselineIn, baselineRecorded } from '../../../agent/request/baseline.ts'
import type { CallContext } from '../../../shell/contracts.ts'
import { isFirstGuide } from '../../guides/guides.ts'
import { isConnected, readConnection } from '../../connections/standing.ts'
import { listApps, readAppGuide } from '../../records/read-apps.ts'
import { appFingerprint } from '../../records/app-fingerprint.ts'
import { connectedApp } from './require-app.ts'
import { serverGuidance } from './server-guidance.ts'
import { guideForModel } from './guide-for-model.ts'

/** The longest guide that a session's opening message includes in full. */
const TOLD_WHOLE_LENGTH = 20_000
const GuidesSchema = BashOutputSchema.pick({ appGuides: true })
const ALLOWED = { kind: 'allowed' } as const

/** The guides still in the model's window, in whichever version. */
const guidesIn = (window: readonly SessionMessage[]) =>
  window.flatMap(({ parts }) =>
    parts.flatMap((part) =>
      isToolPart(part) && part.type === `tool-${TOOL_NAMES.bash}` && part.state === 'output-available'
        ? (GuidesSchema.safeParse(part.output).data?.appGuides ?? [])
        : [],
    ),
  )

/** Whether the model has exactly this guide, either from an output still in its window or from the session's opening message. */
export async function isGuideRead(app: AppInfo, guide: string, context: CallContext): Promise<boolean> {
  const window = await context.modelWindow()
  const digest = guideDigest(guide)
  if (window && guidesIn(window).some((shown) => shown.app === app.slug && shown.guide === digest)) return true
  return guideToldAtStart(app, guide, context)
}

async function guideToldAtStart(
  app: Pick<AppInfo, 'manifest' | 'slug'>,
  guide: string,
  { chatId, sessionId }: Pick<CallContext, 'chatId' | 'sessionId'>,
): Promise<boolean> {
  const history = await ChatReads.history({ chatId, sessionId })
  const told = history.ok ? baselineRecorded(history.value, sessionId, 'apps')?.value : undefined
  const entry = told && Object.hasOwn(told, app.slug) ? told[app.slug] : undefined
  if (!entry?.connected) return false
  const stored = (await readAppGuide(app.slug))?.trim()
  if (stored !== guide.trim() || stored.length > TOLD_WHOLE_LENGTH || entry.fingerprint !== (await appFingerprint(app.slug))) return false
  // With many apps, the opening message may not have had room for every guide.
  const opening = history.ok ? baselineIn(history.value, sessionId).flatMap(({ parts }) => parts) : []
  const whole = enclosed('app_instructions', stored)
  return isFirstGuide(app, stored) || opening.some((part) => part.type === 'text' && part.text.includes(whole))
}

/**
 * Holds a call back only if the model has no guide at all. It needn't be the same version, since a server may word its guidance differently
 * on each connection.
 */
async function mcpGuideGate(app: AppInfo, context: CallContext): Promise<GateAnswer> {
  const window = await context.modelWindow()
  if (window && guidesIn(window).some((shown) => shown.app === app.slug)) return ALLOWED
  const guidance = await serverGuidance(app, context)
  if (!guidance) return ALLOWED
  const guide = await guideForModel(app, guidance)
  if (!guide || (await isGuideRead(app, guide, context))) return ALLOWED
  return { kind: 'read-first', guides: [{ app: app.slug, guide }] }
}

export const callGate = async (slug: string, context: CallContext): Promise<GateAnswer> => {
  const app = await connectedApp(slug, 'mcp', context.role)
  return 'kind' in app ? app : mcpGuideGate(app, context)
}

/**
 * An API is described by its guide alone. A script also gets the unread guides of all other APIs, so that it stops once and not at each
 * one.
 */
export async function requestGate(slug: string, context: CallContext): Promise<GateAnswer> {
  const app = await connectedApp(slug, 'api', context.role)
  if ('kind' in app) return app
  const guide = await readAppGuide(slug)
  if (!guide || (await isGuideRead(app, guide, context))) return ALLOWED
  const others = context.surface === 'script' ? await otherGuidesToRead(slug, context) : []
  return { kind: 'read-first', guides: [{ app: slug, guide }, ...others] }
}

async function otherGuidesToRead(slug: string, context: CallContext): Promise<Guide[]> {
  const others = (await listApps()).apps.filter(
    (app) => app.slug !== slug && app.manifest.type === 'api' && isConnected(readConnection(app.slug), app.manifestHash),
  )
  const guides = await Promise.all(
    others.map(async (app): Promise<Guide[]> => {
      const guide = await readAppGuide(app.slug)
      return guide && !(await isGuideRead(app, guide, context)) ? [{ app: app.slug, guide }] : []
    }),
  )
  return guides.flat()
}
