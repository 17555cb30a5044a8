import { silentLogger, type CaptureException, type Logger } from '@tesselwick/shared/logger.ts'
import { createPublisher, type Publisher } from '@tesselwick/shared/publisher.ts'
import type { WorkspaceTopics } from './topics.ts'

/**
 * What this package needs from the process that runs it. The app sets it once, before it opens a workspace; until then nothing is logged.
 * Rooms that need more, such as whether a chat is working, declare a similar object of their own.
 */
type WorkspaceHost = {
  logger: Logger
  captureException: CaptureException
  /** Publishes the workspace's changes. */
  publisher: Publisher<WorkspaceTopics>
}

export const host: WorkspaceHost = {
  logger: silentLogger,
  captureException: () => {},
  publisher: createPublisher((error) => host.captureException(error)),
}

export function installWorkspaceHost(given: Partial<WorkspaceHost>) {
  Object.assign(host, given)
}
