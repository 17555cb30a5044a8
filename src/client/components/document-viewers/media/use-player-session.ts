import { useEffect, useRef, useState } from 'react'
import { joinPlayers } from '../../../lib/media-players.ts'

/** The ref for a player's media element, which is one of the window's players for as long as the caller is up. */
export function usePlayerSession<Media extends HTMLMediaElement>({ autoPlay }: { autoPlay: boolean }) {
  const media = useRef<Media>(null)
  const [startsItself] = useState(autoPlay)
  useEffect(() => (media.current ? joinPlayers(media.current, { autoPlay: startsItself }) : undefined), [startsItself])
  return media
}
