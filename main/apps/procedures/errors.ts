import { procedure, type ErrorMakers } from '../../base/procedures.ts'

/** Every refusal has a message that the window shows. */
export const ofApps = procedure.errors({ API_ERROR: {}, BAD_REQUEST: {}, FORBIDDEN: {} })

type Maker = ErrorMakers['NOT_FOUND']
export type AppErrors = Record<'API_ERROR' | 'BAD_REQUEST' | 'FORBIDDEN' | 'NOT_FOUND' | 'UNAUTHORIZED', Maker>
