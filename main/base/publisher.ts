import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { captureServerException } from './capture-exception.ts'
import type { Topics } from './topics.ts'

/** The app's one publisher. A listener that throws is reported and holds up nobody else. */
export const publisher = createPublisher<Topics>((error, topic) => captureServerException(error, { area: 'publisher', data: { topic } }))
