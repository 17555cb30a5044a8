import { AppWindow } from 'lucide-react'
import { cn } from '../../kit/tools/cn.ts'
import { INLINE_CHIP_ICON_CLASS_NAME } from '../../common/links/chip.tsx'
import { AppIcon } from './app-icon.tsx'
import { useAppsBySlug } from './apps-by-slug.ts'

/** The icon of an app that is known only by its slug. By default it is as large as the surrounding text. */
export function KnownAppIcon({ className = INLINE_CHIP_ICON_CLASS_NAME, slug }: { className?: string; slug: string }) {
  const known = useAppsBySlug()
  if (!Object.hasOwn(known, slug)) return <AppWindow absoluteStrokeWidth className={className} strokeWidth={1.5} />
  const { icon, name, site } = known[slug]
  return <AppIcon className={cn('rounded-[0.2em] text-[0.7em] [&>*]:size-full', className)} icon={icon} name={name} site={site} size="sm" />
}
