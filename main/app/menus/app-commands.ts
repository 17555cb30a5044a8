import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { ZoomCommand } from '../../../src/shared/zoom.ts'
import { captureFor } from '../../base/capture-exception.ts'

/** Commands that the app sends to all of its windows. */
type AppCommand = { type: ZoomCommand }

export const appCommands = createPublisher<{ command: AppCommand }>((error) => captureFor('menus')(error))
