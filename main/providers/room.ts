import type { Room } from '../room.ts'
import { decision } from './decision/procedures.ts'
import { gateway, providerConfig } from './procedures.ts'

export const providersRoom = { procedures: { gateway, providerConfig, workspace: { decision } } } satisfies Room
