import type { Room } from '../room.ts'
import { gateway, providerConfig } from './procedures.ts'

export const providersRoom = { procedures: { gateway, providerConfig } } satisfies Room
