import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { joinPlayers, playFrom } from '../../../lib/media-players.ts'

type PlayerSession = {
  autoPlay: boolean
  /** What the element plays. The file's next version goes on where the last one was. */ src: string
}

/** The ref for a player's media element, which is one of the window's players for as long as the caller is up. */
export function usePlayerSession<Media extends HTMLMediaElement>({ autoPlay, src }: PlayerSession) {
  const media = useRef<Media>(null)
  const [startsItself] = useState(autoPlay)
  useLayoutEffect(() => {
    if (media.current) playFrom(media.current, src)
  }, [src])
  useEffect(() => (media.current ? joinPlayers(media.current, { autoPlay: startsItself }) : undefined), [startsItself])
  return media
}
