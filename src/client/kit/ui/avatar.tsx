import { Avatar as Primitive } from '@base-ui/react/avatar'
import { cn } from '../tools/cn.ts'
import type { PartProps } from './primitive.tsx'

export const Avatar = ({ className, ...props }: PartProps<typeof Primitive.Root>) => (
  <Primitive.Root
    data-slot="avatar"
    {...props}
    className={cn('relative flex size-8 shrink-0 overflow-hidden rounded-lg select-none', className)}
  />
)

export const AvatarImage = ({ className, ...props }: PartProps<typeof Primitive.Image>) => (
  <Primitive.Image data-slot="avatar-image" {...props} className={cn('aspect-square size-full object-cover', className)} />
)

/** Shown while there is no picture. Usually contains the person's initials. */
export const AvatarFallback = ({ className, ...props }: PartProps<typeof Primitive.Fallback>) => (
  <Primitive.Fallback
    data-slot="avatar-fallback"
    {...props}
    className={cn(
      'flex size-full items-center justify-center rounded-lg bg-muted font-semibold tracking-wide text-soft-foreground',
      className,
    )}
  />
)

const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' })
const charactersOf = (text: string) => Array.from(characters.segment(text), ({ segment }) => segment)

/** The first characters of up to two words of a name. Splits by whole characters, so that an emoji isn't cut in half. */
export function getInitials(name: string): string {
  const initials = name.split(' ').map((word) => charactersOf(word)[0] ?? '')
  return charactersOf(initials.join('').toUpperCase()).slice(0, 2).join('')
}
