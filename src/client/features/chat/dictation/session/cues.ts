/** The notes of each cue in hertz: rising when recording starts, and falling when it stops. */
const CUES = { start: [523.25, 783.99], stop: [783.99, 523.25] }
export type DictationCue = keyof typeof CUES
const STEP_S = 0.085
const RISE_S = 0.01
const NOTE_S = 0.18
const VOLUME = 0.08
const SILENCE = 0.0001

let context: AudioContext | undefined

/** Plays a sound when recording starts or stops. */
export function playDictationCue(cue: DictationCue): void {
  try {
    context ??= new AudioContext()
    const { currentTime, destination } = context
    for (const [index, frequency] of CUES[cue].entries()) {
      const at = currentTime + index * STEP_S
      const volume = new GainNode(context, { gain: 0 })
      volume.gain.setValueAtTime(0, at)
      volume.gain.linearRampToValueAtTime(VOLUME, at + RISE_S)
      volume.gain.exponentialRampToValueAtTime(SILENCE, at + NOTE_S)
      const tone = new OscillatorNode(context, { frequency })
      tone.connect(volume).connect(destination)
      tone.start(at)
      tone.stop(at + NOTE_S)
    }
  } catch {
    // If sounds can't be played, the controls alone show it.
  }
}
