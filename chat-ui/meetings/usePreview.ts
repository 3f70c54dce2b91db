import { useEffect, useState } from 'react'

export type DeviceOption = { deviceId: string; label: string }

/**
 * The picture of a camera, before anybody else sees it, and what there is to choose from. At most one camera is in use,
 * and none once `on` is false or the screen is gone.
 */
export function usePreview(deviceId: string | undefined, on: boolean) {
  const [stream, setStream] = useState<MediaStream | null>(null)
  const [devices, setDevices] = useState<MediaDeviceInfo[]>([])

  useEffect(() => {
    if (!on) return
    let current: MediaStream | null = null
    let wanted = true
    const stop = (camera: MediaStream | null) => camera?.getTracks().forEach(track => track.stop())
    async function start() {
      try {
        const camera = await navigator.mediaDevices.getUserMedia({ video: deviceId ? { deviceId } : true })
        if (!wanted) return stop(camera)
        current = camera
        setStream(camera)
      } catch (error) {
        // People can join without a picture; the initials stand in.
        console.warn('No camera for the preview:', error instanceof Error ? error.name : error)
      }
      // The system tells their names only once a camera was allowed.
      const list = await navigator.mediaDevices.enumerateDevices().catch(() => [])
      if (wanted) setDevices(list)
    }
    void start()
    return () => {
      wanted = false
      stop(current)
      setStream(null)
    }
  }, [deviceId, on])

  return { stream, cameras: optionsOf(devices, 'videoinput'), microphones: optionsOf(devices, 'audioinput') }
}

const optionsOf = (devices: readonly MediaDeviceInfo[], kind: MediaDeviceKind): DeviceOption[] =>
  devices
    .filter(device => device.kind === kind)
    .map(({ deviceId, label }, index) => ({ deviceId, label: label || `Enhet ${index + 1}` }))
