import { os } from '@orpc/server'
import type { WorkspaceActorRef } from './turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from './workspace-config.ts'

/**
 * Passed to every procedure that a window calls. Until the workspace has started, `workspaceConfig` and `workspaceRef` are placeholders
 * that throw when used.
 */
export type ProcedureContext = {
  /** The page of the calling window. Absent if the main process calls the procedure itself. */
  webContentsId?: string
  workspaceConfig: WorkspaceConfig
  workspaceRef: WorkspaceActorRef
}

/** The errors that windows can expect. Each has a code for the window and a message for the person. */
const PROCEDURE_ERRORS = {
  GATEWAY_FETCH_ERROR: {},
  NOT_FOUND: {},
  PARSE_ERROR: {},
  FILE_SYSTEM_ERROR: {},
  INVALID_INPUT: {},
  STORAGE_ERROR: {},
  NO_TRASH: {},
  UNAUTHORIZED: {},
  UNKNOWN: {},
} as const

/** The base of all procedures: `procedure.input(…).output(…).handler(…)`. */
export const procedure = os.$context<ProcedureContext>().errors(PROCEDURE_ERRORS)

export type ErrorMakers = Record<keyof typeof PROCEDURE_ERRORS, (given: { message: string; cause: unknown }) => Error>

const CODE_OF_TYPE: Record<string, keyof typeof PROCEDURE_ERRORS> = {
  'gateway-fetch-error': 'GATEWAY_FETCH_ERROR',
  'gateway-keys-locked-error': 'UNAUTHORIZED',
  'gateway-may-not-continue-error': 'UNAUTHORIZED',
  'gateway-not-found-error': 'NOT_FOUND',
  'gateway-not-listed-error': 'NOT_FOUND',
  'workspace-not-found-error': 'NOT_FOUND',
  'gateway-parse-error': 'PARSE_ERROR',
  'workspace-parse-error': 'PARSE_ERROR',
  'workspace-filesystem-error': 'FILE_SYSTEM_ERROR',
  'workspace-no-trash-error': 'NO_TRASH',
  'workspace-invalid-input-error': 'INVALID_INPUT',
  'workspace-storage-error': 'STORAGE_ERROR',
  'gateway-unknown-error': 'UNKNOWN',
  'gateway-verification-failed-error': 'UNKNOWN',
  'workspace-api-call-error': 'UNKNOWN',
  'workspace-conflict-error': 'UNKNOWN',
  'workspace-provider-limitation-error': 'UNKNOWN',
  'workspace-unknown-error': 'UNKNOWN',
}

/** Converts a typed error into one that a procedure can throw. Returns any other error unchanged. */
export function toProcedureError(error: unknown, errors: ErrorMakers): unknown {
  const type = error instanceof Error && 'type' in error && typeof error.type === 'string' ? error.type : ''
  const code = Object.hasOwn(CODE_OF_TYPE, type) ? CODE_OF_TYPE[type] : undefined
  return code ? errors[code]({ message: (error as Error).message, cause: error }) : error
}
