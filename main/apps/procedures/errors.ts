import { procedure, type ErrorMakers } from '../../base/procedures.ts'

/** The window shows the message of each of these errors. */
export const ofApps = procedure.errors({ API_ERROR: {}, BAD_REQUEST: {}, FORBIDDEN: {} })

type Maker = ErrorMakers['NOT_FOUND']
export type AppErrors = Record<'API_ERROR' | 'BAD_REQUEST' | 'FORBIDDEN' | 'NOT_FOUND' | 'UNAUTHORIZED', Maker>
