import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { ZoomCommand } from '../../../src/shared/zoom.ts'
import { captureFor } from '../../base/capture-exception.ts'

/** What the app tells all of its windows at once. */
type AppCommand = { type: ZoomCommand }

export const appCommands = createPublisher<{ command: AppCommand }>((error) => captureFor('menus')(error))
