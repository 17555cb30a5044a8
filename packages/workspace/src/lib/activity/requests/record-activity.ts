import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { withoutChatWords } from '@tesselwick/shared/chat-words.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { redactSecrets } from '@tesselwick/shared/secrets.ts'
import { ulid } from 'ulid'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { insertRow, openStore, report } from './activity-index.ts'
import { activityLine, type ActivityRow } from './activity-row.ts'
import { activityFileOf, appendLine, changingFiles } from './month-files.ts'

/** What the caller knows about the purpose of a request. */
export type RequestCall = {
  chatId?: string
  sessionId?: string
  /** Where the request comes from, if it belongs to no chat. */
  surface?: string
  purpose: string
  kind?: ActivityRow['kind']
  connection?: Pick<AIProviderConfig, 'displayName' | 'type'>
}

/** The result of a request. */
export type RequestEntry = Pick<ActivityRow, 'startedAt' | 'status'> &
  Partial<Omit<ActivityRow, 'device' | 'id' | 'startedAt' | 'status' | 'totalTokens'>>

/** Records a request after the caller's own work is done. Never throws and never blocks. */
export function recordActivity({ connection, kind = 'language', ...call }: RequestCall, entry: RequestEntry): void {
  setImmediate(
    () => void insertActivity({ ...call, kind, connectionName: nameOf(connection), connectionType: connection?.type ?? null, ...entry }),
  )
}

function nameOf(connection: RequestCall['connection']): string | null {
  if (connection?.displayName) return connection.displayName
  return connection?.type === OUR_PROVIDER_CONFIG.type ? OUR_PROVIDER_CONFIG.displayName : null
}

/** Resolves once the request is in its file. If that fails, the request is lost with the index, and the error is reported. */
export async function insertActivity(entry: RequestEntry & { purpose: string; kind: ActivityRow['kind'] }): Promise<void> {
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
    insertRow(database, row)
    await changingFiles(() => appendLine(activityFileOf(rootDir, row), activityLine(row)))
  } catch (error) {
    report(error)
  }
}

const MAX_ERROR_LENGTH = 2000
/**
 * Providers may refuse with a whole web page, and repeat the API key or the chat's words in it. The log is shared with all of the person's
 * computers, so these are removed.
 */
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

/** Input already includes cached tokens, and output includes reasoning. */
function totalOf({ inputTokens = null, outputTokens = null }: RequestEntry): number | null {
  return inputTokens === null && outputTokens === null ? null : (inputTokens ?? 0) + (outputTokens ?? 0)
}
