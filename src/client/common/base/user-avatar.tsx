import type { LiveUser } from './use-live-user.ts'
import { Avatar, AvatarFallback, AvatarImage, getInitials } from '../../kit/ui/avatar.tsx'

/** A person's picture or their initials. For an account without a name, these come from its mail address. */
export const UserAvatar = ({ className, user: { email = '', image, name } }: { className?: string; user: LiveUser }) => (
  <Avatar className={className}>
    {image && <AvatarImage alt="" src={image} />}
    <AvatarFallback>{getInitials(name.trim() || email)}</AvatarFallback>
  </Avatar>
)
