import { os } from '@orpc/server'
import type { WorkspaceActorRef } from './turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from './workspace-config.ts'

/**
 * What travels with every procedure that a window calls. Before the workspace has started,
 * `workspaceConfig` and `workspaceRef` are placeholders that refuse every use.
 */
export type ProcedureContext = {
  /** The calling window's page; absent when the main process calls itself. */
  webContentsId?: string
  workspaceConfig: WorkspaceConfig
  workspaceRef: WorkspaceActorRef
}

/** How expected failures reach a window: a code it can act on, with a message a person can read. */
const PROCEDURE_ERRORS = {
  GATEWAY_FETCH_ERROR: {},
  NOT_FOUND: {},
  PARSE_ERROR: {},
  FILE_SYSTEM_ERROR: {},
  INVALID_INPUT: {},
  STORAGE_ERROR: {},
  UNAUTHORIZED: {},
  UNKNOWN: {},
} as const

/** The base that all procedures are built on: `procedure.input(…).output(…).handler(…)`. */
export const procedure = os.$context<ProcedureContext>().errors(PROCEDURE_ERRORS)

export type ErrorMakers = Record<keyof typeof PROCEDURE_ERRORS, (given: { message: string; cause: unknown }) => Error>

const CODE_OF_TYPE: Record<string, keyof typeof PROCEDURE_ERRORS> = {
  'gateway-fetch-error': 'GATEWAY_FETCH_ERROR',
  'gateway-keys-locked-error': 'UNAUTHORIZED',
  'gateway-not-found-error': 'NOT_FOUND',
  'gateway-not-listed-error': 'NOT_FOUND',
  'workspace-not-found-error': 'NOT_FOUND',
  'gateway-parse-error': 'PARSE_ERROR',
  'workspace-parse-error': 'PARSE_ERROR',
  'workspace-filesystem-error': 'FILE_SYSTEM_ERROR',
  'workspace-invalid-input-error': 'INVALID_INPUT',
  'workspace-storage-error': 'STORAGE_ERROR',
  'gateway-unknown-error': 'UNKNOWN',
  'gateway-verification-failed-error': 'UNKNOWN',
  'workspace-api-call-error': 'UNKNOWN',
  'workspace-conflict-error': 'UNKNOWN',
  'workspace-provider-limitation-error': 'UNKNOWN',
  'workspace-unknown-error': 'UNKNOWN',
}

/** The error to throw from a procedure for a typed error; any other error goes on as it is. */
export function toProcedureError(error: unknown, errors: ErrorMakers): unknown {
  const type = error instanceof Error && 'type' in error && typeof error.type === 'string' ? error.type : ''
  const code = Object.hasOwn(CODE_OF_TYPE, type) ? CODE_OF_TYPE[type] : undefined
  return code ? errors[code]({ message: (error as Error).message, cause: error }) : error
}
