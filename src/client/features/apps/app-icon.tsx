import { useState, type ReactNode } from 'react'
import { drawableAddress, isDirectoryIconUrl } from '../../../shared/app-files.ts'
import { useImageArrival } from '../../kit/hooks/use-image-arrival.ts'
import { cn } from '../../kit/tools/cn.ts'
import { Favicon } from '../../common/links/site-icon.tsx'
import { Delayed } from '../../kit/ui/delayed.tsx'

/** The sizes of the plate and of a service's mark on it. An app's own icon has a background, and fills the plate. */
const SIZES = {
  sm: { plate: 'size-4.5 rounded-[5px] text-[0.625rem]', mark: 'size-3' },
  default: { plate: 'size-9 rounded-[9px] text-sm', mark: 'size-5.5' },
  lg: { plate: 'size-11 rounded-xl text-base', mark: 'size-7' },
  xl: { plate: 'size-14 rounded-[14px] text-lg', mark: 'size-8.5' },
}

/** A site's icon that is already on this computer loads faster than this, so no letter flashes before it. */
const LETTER_AFTER_MS = 100

type AppIconProps = { className?: string; icon?: string; name: string; site?: string; size?: 'lg' | 'sm' | 'xl' }

/** An app's icon on a light plate. The plate is light in dark mode too, because services design their marks for a light background. */
export function AppIcon({ className, icon, name, site, size }: AppIconProps) {
  const { mark, plate } = SIZES[size ?? 'default']
  const initial = <Initial name={name} />
  const ofSite = site ? (
    <Favicon
      className={cn('border-0', mark)}
      fallback={initial}
      hasTooltip={false}
      standIn={<Delayed ms={LETTER_AFTER_MS}>{initial}</Delayed>}
      url={site}
    />
  ) : (
    initial
  )
  return (
    <span
      aria-hidden
      className={cn(
        'light grid flex-none place-items-center overflow-hidden *:[grid-area:1/1] bg-white text-foreground shadow-[0_0_0_1px_var(--border),var(--elevation-xs-soft)] dark:bg-[oklch(0.93_0.004_75)]',
        plate,
        className,
      )}
    >
      {icon ? (
        <IconImage
          className={isDirectoryIconUrl(icon) ? cn('object-contain', mark) : 'size-full object-cover'}
          fallback={ofSite}
          key={icon}
          source={icon}
        />
      ) : (
        ofSite
      )}
    </span>
  )
}

function IconImage({ className, fallback, source }: { className: string; fallback: ReactNode; source: string }) {
  const [hasFailed, setFailed] = useState(false)
  const address = drawableAddress(source)
  const { attach, className: arriving, onLoad } = useImageArrival(address, 'icon')
  if (hasFailed) return fallback
  return (
    <img
      alt=""
      className={cn(className, arriving)}
      draggable={false}
      loading="lazy"
      onError={() => setFailed(true)}
      onLoad={onLoad}
      ref={attach}
      src={address}
    />
  )
}

const Initial = ({ name }: { name: string }) => (
  <span className="grid size-full place-items-center leading-none font-semibold text-soft-foreground">{initialOf(name)}</span>
)

/** The letter shown for an app without an icon. */
export function initialOf(label: string): string {
  const first = label.trim().codePointAt(0)
  return first === undefined ? '' : String.fromCodePoint(first).toUpperCase()
}
