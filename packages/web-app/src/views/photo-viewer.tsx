import { describePosition, describeScale } from "@vistrel/api-server/terms";
import { useLayoutEffect, useRef } from "preact/hooks";
import type { Photo } from "../api.ts";
import { language, t } from "../language.ts";
import { Icon } from "./common.tsx";

const KEY_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

interface Props {
  patient: string;
  photos: Photo[];
  photo: Photo;
  /** Called without a photo when the viewer closes. */
  onChange(photo?: Photo): void;
}

export function PhotoViewer({ patient, photos, photo, onChange }: Props) {
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => dialog.current?.showModal(), []);
  const index = photos.indexOf(photo);
  const step = (by: number) => onChange(photos.at((index + by) % photos.length));
  const position = describePosition(photo, language.value);
  const details = [describeScale(photo, language.value), photo.measurementReference.sourceName];
  const button = (label: string, icon: string, onClick: () => void) => (
    <button type="button" class="button square" aria-label={label} title={label} onClick={onClick}>
      <Icon name={icon} />
    </button>
  );

  return (
    <dialog
      ref={dialog}
      class="viewer"
      aria-label={position}
      onClose={() => onChange()}
      onKeyDown={({ key, altKey }) => {
        // Alt with an arrow key is the history shortcut.
        if (KEY_STEPS[key] && !altKey) step(KEY_STEPS[key]);
      }}
    >
      <header>
        <b class="patient">{patient}</b>
        <h2 aria-live="polite">{position}</h2>
        <span class="details">{details.filter(Boolean).join(" · ")}</span>
        <span>
          {index + 1} / {photos.length}
        </span>
        {button(t("previousPhoto"), "left", () => step(-1))}
        {button(t("nextPhoto"), "right", () => step(1))}
        {button(t("close"), "cross", () => dialog.current?.close())}
      </header>
      {/* The key keeps the previous photo from staying under the new caption while this one loads. */}
      <img key={photo.imageId} src={photo.url} alt={position} />
    </dialog>
  );
}
