import { createHash } from 'node:crypto'
import type { LinkedException } from '../../../src/shared/problem-reports/exception-event.ts'

const FINGERPRINT_FRAMES = 5

/**
 * What makes two events one problem, across launches and builds: the deepest error's type and the
 * innermost calls of the app's own code. Line numbers never enter it; without own calls, the message
 * without its numbers stands in.
 */
export function fingerprintOf(exceptions: LinkedException[]): string {
  const captured = exceptions.at(-1)
  const chain = causeChain(exceptions)
  const deepest = chain.at(-1) ?? captured
  const type = deepest?.type || 'Error'
  const own = chain
    .toReversed()
    .map((exception) => exception.frames.filter((frame) => frame.inApp))
    .find((frames) => frames.length > 0)
  const lines = own
    ? [
        type,
        ...own
          .slice(-FINGERPRINT_FRAMES)
          .reverse()
          .map((frame) => `${frame.module ?? frame.filename} ${frame.function}`),
      ]
    : [captured?.mechanism.type || 'generic', type, (deepest?.value ?? '').replace(/\d+/g, '#')]
  return sha256Hex(lines.join('\n')).slice(0, 32)
}

export function sha256Hex(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex')
}

/** The captured error, its cause, that one's cause, and so on. */
function causeChain(exceptions: LinkedException[]) {
  const chain: LinkedException[] = []
  for (let next = exceptions.at(-1); next && !chain.includes(next);) {
    chain.push(next)
    const { exceptionId } = next.mechanism
    next = exceptions.find(({ mechanism }) => mechanism.parentId === exceptionId && mechanism.source === 'cause')
  }
  return chain
}
