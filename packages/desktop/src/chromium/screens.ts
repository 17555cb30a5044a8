import type { Screen } from '../types/system.ts'
import type { Session } from './pipe.ts'

/** The screens as the browser sees them. A page must be open to ask. */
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
