import { EditMap } from 'micromark-util-edit-map'

/**
 * Replaces a slow function of the Markdown parser. The original applies an edit at the end of every list and copies everything parsed so
 * far each time, so that a text of 200 KB with short lists took a minute. Only what comes after the first edit has to move.
 */
EditMap.prototype.consume = function consume(events) {
  const edits = this.map.sort(([one], [other]) => one - other)
  if (!edits.length) return
  const first = edits[0][0]
  const moved = events.slice(first)
  events.length = first
  let at = 0
  const keepUntil = (end: number) => {
    for (; at < end; at++) events.push(moved[at])
  }
  for (const [place, removed, added] of edits) {
    keepUntil(place - first)
    for (const event of added) events.push(event)
    at += removed
  }
  keepUntil(moved.length)
  this.map.length = 0
  this.index.clear()
}
