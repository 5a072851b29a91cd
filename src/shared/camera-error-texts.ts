/** Camera errors that the main process throws in English. The page recognises the text and translates it. */
export const CAMERA_ERROR_TEXTS = {
  appErrorCameraGone:
    "The selected camera is no longer connected. Refresh the device list and select it again.",
  appErrorPhotoCameraChanged: "The camera changed while the photo was being captured. Please retry.",
  appErrorPhotoFrameUnreadable: "Could not read the latest camera frame. Please retry.",
  appErrorPhotoStillConnecting: "The camera is still connecting. Wait for the live image before capturing.",
  appErrorVideoNoPreview: "Select a camera and wait for the live preview before recording",
  cameraStatusDisconnected: "Camera disconnected or stopped responding. Please reconnect the camera.",
  cameraStatusOpenFolderUnavailable: "The session folder cannot be opened",
  cameraStatusStopped: "Camera stopped",
};
