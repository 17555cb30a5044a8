import { cn } from '../lib/cn.ts'

declare const shipped: unique symbol
/** SVG text from a table that the app ships. Markup from anywhere else is never put into the page. */
export type ShippedSvg = string & { readonly [shipped]: true }

/** Fills that stand for the page's text colour; white is what marks draw for a dark tile they assume. */
const INK = /\bfill=(["'])(?:currentColor|#fff|#FFF|#ffffff|#FFFFFF)\1/g

const prepared = new Map<string, string>()

/** Another company's mark. Drawn in the page, its ink takes the theme's text colour, which a picture cannot. */
export const VendorMark = ({ className, ink = true, svg }: { svg: ShippedSvg; ink?: boolean; className?: string }) => (
  <span
    aria-hidden
    className={cn('inline-block size-4 shrink-0', className)}
    // The type lets nothing through but what the app ships.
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
