import { TESSELWICK_MARK_PATH } from '../../../shared/app-mark.ts'
import { useDecodedEntrance } from '../hooks/use-decoded-images.ts'
import { cn } from '../tools/cn.ts'
import { decodeImage } from '../tools/decoded-images.ts'

/** The app's icon as an image. It follows the window's theme only in being light or dark. */
export const APP_ICON = `data:image/svg+xml,${encodeURIComponent(
  `<svg xmlns="http://www.w3.org/2000/svg" width="72" height="72" viewBox="0 0 72 72" style="color-scheme:light dark"><path fill="light-dark(oklch(0.44 0.077 212), oklch(0.79 0.078 205))" d="${TESSELWICK_MARK_PATH}"/></svg>`,
)}`
const SOURCES = [APP_ICON]
for (const source of SOURCES) void decodeImage(source)

/** The app's icon in a given size. */
export function BrandMark({ className, size }: { className?: string; size?: number }) {
  const { className: entrance } = useDecodedEntrance(SOURCES)
  return <img alt="" aria-hidden className={cn(className, entrance)} draggable={false} height={size} src={APP_ICON} width={size} />
}
