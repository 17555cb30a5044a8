/*
 * Draws an imitation of a system notification in the corner where this computer would show it. The
 * operating system picks a look, the look picks one of three banners from a table, and the banner
 * lies over a cropped screen frame. The banners share their title and body, so they differ in
 * layout alone.
 */
import { Ellipsis, X } from 'lucide-react'
import type { ComponentType } from 'react'
import type { OperatingSystem } from '../../../../../shared/os-conventions.ts'
import { currentOs } from '../../../../../shared/os-conventions.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { BrandMark } from '../../../../kit/ui/brand-mark.tsx'

/** The operating systems whose notifications can be imitated. */
type NotificationLook = 'mac' | 'windows' | 'gnome'
/**
 * Linux gets the GNOME look; the other systems already have the name of theirs, so 'windows' stays
 * 'windows'.
 */
const notificationLook = (os: OperatingSystem = currentOs()): NotificationLook => (os === 'linux' ? 'gnome' : os)

/**
 * Shared by all three banners, so a change here has to fit each layout.
 */
const TITLE = 'Notifications work'
const BODY = 'Click here to finish setting them up.'

/** A corner of the screen with a notification, in this computer's style. */
export function NotificationPreview({ look = notificationLook() }: { look?: NotificationLook }) {
  const Banner = BANNERS[look]
  // The frame is taller than its container (60 against 41 spacing steps), so its far side is cut
  // off. Windows keeps the bottom edge in view and the others the top, which must match where the
  // banner sits.
  const isBelow = look === 'windows'
  // Hidden from assistive technology, because the words and icons only imitate a notification and
  // can't be used.
  return (
    <div aria-hidden className="relative h-41 w-[470px] max-w-full overflow-hidden">
      <div
        className={cn(
          'absolute inset-x-0 h-60 border-8 border-foreground/75 bg-linear-to-br from-(--vignette-banner-top) to-(--vignette-banner-bottom) opacity-75',
          isBelow ? 'bottom-0 rounded-b-3xl' : 'top-0 rounded-t-3xl',
        )}
      />
      <Banner />
    </div>
  )
}

/**
 * The mark keeps its 48 pixels while the text column may shrink. The see-through background with
 * its blur lets the frame shine through.
 */
const MacBanner = () => (
  <div className="absolute top-6 right-6 flex w-80 items-center gap-3 rounded-2xl bg-popover/85 p-3 text-left text-xs shadow-lg backdrop-blur-lg">
    <BrandMark className="shrink-0" size={48} />
    <div className="min-w-0 flex-1">
      <div className="flex justify-between text-2xs text-muted-foreground">
        <span className="tracking-wider uppercase">Tesselwick</span>
        now
      </div>
      <div className="font-semibold">{TITLE}</div>
      <div>{BODY}</div>
    </div>
  </div>
)

/**
 * Anchored to the bottom right, in line with `isBelow` in the preview.
 */
const WindowsToast = () => (
  <div className="absolute right-5 bottom-5 w-80 bg-popover p-3.5 text-left text-xs shadow-lg">
    <div className="mb-2 flex items-center gap-2">
      <BrandMark size={16} />
      <span className="flex-1">Tesselwick</span>
      <Ellipsis size={14} />
      <X size={14} />
    </div>
    <div className="font-semibold">{TITLE}</div>
    <div className="text-muted-foreground">{BODY}</div>
  </div>
)

/**
 * Centred by moving it to half the width and then back by half of its own.
 */
const GnomeBanner = () => (
  <div className="absolute top-5 left-1/2 w-88 -translate-x-1/2 rounded-2xl bg-popover p-3 text-left text-xs shadow-lg">
    <div className="mb-1.5 flex items-center gap-2">
      <BrandMark className="opacity-60 grayscale" size={16} />
      <span className="font-semibold">Tesselwick</span>
      <span className="flex-1 text-muted-foreground">Just now</span>
      <span className="grid size-5 place-items-center rounded-full bg-secondary">
        <X size={12} />
      </span>
    </div>
    <div className="font-semibold">{TITLE}</div>
    <div>{BODY}</div>
  </div>
)

/**
 * Has to stay below the banners: it reads these constants while the module loads. The preview can
 * use it from above, since it looks it up on render.
 */
const BANNERS: Record<NotificationLook, ComponentType> = { mac: MacBanner, windows: WindowsToast, gnome: GnomeBanner }
