import { cn } from '../tools/cn.ts'

declare const shipped: unique symbol
/** The source of an SVG that ships with the app. Never put markup from anywhere else into the page. */
export type ShippedSvg = string & { readonly [shipped]: true }

/** Fills that are replaced with the text colour. White is included, because some logos are drawn for a dark background. */
const INK = /\bfill=(["'])(?:currentColor|#fff|#FFF|#ffffff|#FFFFFF)\1/g

const prepared = new Map<string, string>()

/** The logo of another company. It is inline, because an image couldn't use the theme's text colour. */
export const VendorMark = ({ className, ink = true, svg }: { svg: ShippedSvg; ink?: boolean; className?: string }) => (
  <span
    aria-hidden
    className={cn('inline-block size-4 shrink-0', className)}
    // The type only allows SVGs that ship with the app.
    dangerouslySetInnerHTML={{ __html: markup(svg, ink) }}
  />
)

export function markup(svg: string, ink: boolean): string {
  const key = `${ink ? 1 : 0}${svg}`
  const known = prepared.get(key)
  if (known !== undefined) return known
  const result = (ink ? svg.replace(INK, 'fill="currentColor"') : svg)
    .replace(/\s(?:width|height)=(["'])1em\1/g, '')
    .replace('<svg', '<svg class="size-full"')
    .replace(/\sstyle=(["']).*?\1/s, '')
    .replace(/<title\b[^>]*>.*?<\/title>/s, '')
  prepared.set(key, result)
  return result
}
