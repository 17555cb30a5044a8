import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { withoutChatWords } from '@tesselwick/shared/chat-words.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { redactSecrets } from '@tesselwick/shared/secrets.ts'
import { ulid } from 'ulid'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { insertRow, openStore, report } from './activity-index.ts'
import { lineOf, type ActivityRow } from './activity-row.ts'
import { activityFileOf, appendLine } from './month-files.ts'

/** What a request was for, as its caller knows it. */
export type RequestCall = {
  chatId?: string
  sessionId?: string
  /** Where it came from when it belongs to no chat. */
  surface?: string
  purpose: string
  kind?: ActivityRow['kind']
  connection?: Pick<AIProviderConfig, 'displayName' | 'type'>
}

/** What became of it. */
export type RequestEntry = Pick<ActivityRow, 'startedAt' | 'status'> &
  Partial<Omit<ActivityRow, 'device' | 'id' | 'startedAt' | 'status' | 'totalTokens'>>

/** Records a request once the caller's own work is done. It never throws and holds nobody up. */
export function recordActivity({ connection, kind = 'language', ...call }: RequestCall, entry: RequestEntry): void {
  setImmediate(() =>
    insertActivity({ ...call, kind, connectionName: nameOf(connection), connectionType: connection?.type ?? null, ...entry }),
  )
}

function nameOf(connection: RequestCall['connection']): string | null {
  if (connection?.displayName) return connection.displayName
  return connection?.type === OUR_PROVIDER_CONFIG.type ? OUR_PROVIDER_CONFIG.displayName : null
}

/** Writes the request at once. One that can't be written is lost, and reported. */
export function insertActivity(entry: RequestEntry & { purpose: string; kind: ActivityRow['kind'] }): void {
  try {
    const { deviceId, mayKeepHistory, rootDir } = getWorkspaceConfig()
    const database = mayKeepHistory?.() === false ? undefined : openStore()
    if (!database) return
    const startedAt = Math.round(entry.startedAt)
    const row: ActivityRow = {
      ...NOTHING_KNOWN,
      ...Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== undefined)),
      kind: entry.kind,
      purpose: entry.purpose,
      status: entry.status,
      error: entry.error == null ? null : keptError(entry.error),
      device: deviceId,
      durationMs: entry.durationMs == null ? null : Math.round(entry.durationMs),
      id: ulid(startedAt),
      startedAt,
      totalTokens: totalOf(entry),
    }
    appendLine(activityFileOf(rootDir, row), lineOf(row))
    insertRow(database, row)
  } catch (error) {
    report(error)
  }
}

const MAX_ERROR_LENGTH = 2000
/** A provider can refuse with a whole page, with the key, or with what was asked and answered. The log goes to all of the person's computers. */
export const keptError = (error: string) =>
  startOfText(redactSecrets(withoutChatWords(startOfText(error, 50 * MAX_ERROR_LENGTH))), MAX_ERROR_LENGTH)

const NOTHING_KNOWN = {
  error: null,
  finishReason: null,
  sessionId: null,
  chatId: null,
  surface: null,
  connectionType: null,
  connectionName: null,
  modelRequested: null,
  modelServed: null,
  responseId: null,
  inputTokens: null,
  cacheReadTokens: null,
  cacheWriteTokens: null,
  outputTokens: null,
  reasoningTokens: null,
  imageQuality: null,
}

/** What was read from a cache counts as input already, and thinking as output. */
function totalOf({ inputTokens = null, outputTokens = null }: RequestEntry): number | null {
  return inputTokens === null && outputTokens === null ? null : (inputTokens ?? 0) + (outputTokens ?? 0)
}
