import type { Screen } from '../types/system.ts'
import type { Session } from './pipe.ts'

/** Returns the screens as the browser sees them. Needs an open page. */
export async function screensOf(session: Session): Promise<Screen[]> {
  const { screenInfos } = await session.send('Emulation.getScreenInfos')
  return screenInfos.map(({ id, left, top, width, height, availLeft, availTop, availWidth, availHeight, devicePixelRatio, isPrimary }) => ({
    id,
    bounds: { left, top, width, height },
    workArea: { left: availLeft, top: availTop, width: availWidth, height: availHeight },
    scale: devicePixelRatio,
    isPrimary,
  }))
}
