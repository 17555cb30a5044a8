import { createPublisher } from '@tesselwick/shared/publisher.ts'
import { captureServerException } from './capture-exception.ts'
import type { Topics } from './topics.ts'

/** The app's only publisher. If a listener throws, the error is reported and the other listeners still run. */
export const publisher = createPublisher<Topics>((error, topic) => captureServerException(error, { area: 'publisher', data: { topic } }))
