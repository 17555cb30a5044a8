import { silentLogger, type CaptureException, type Logger } from '@tesselwick/shared/logger.ts'
import { createPublisher, type Publisher } from '@tesselwick/shared/publisher.ts'
import type { WorkspaceTopics } from './topics.ts'

/**
 * What the workspace library needs from the process that runs it. The app hands it in once, before
 * it opens a workspace; until then nothing is logged. Rooms that need more (is this chat at work,
 * are wakes on their way) declare their own typed object the same way.
 */
type WorkspaceHost = {
  logger: Logger
  captureException: CaptureException
  /** Where the workspace's changes are told. */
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
