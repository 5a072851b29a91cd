import { describePosition, FINGERS, hasStandardPosition, sectorsOf } from "@vistrel/api-server/terms";
import type { Photo } from "../api.ts";
import { language, t } from "../language.ts";
import { Icon } from "./common.tsx";

const HANDS = [
  { name: "leftHand", fingers: FINGERS.slice(0, 4), sectors: sectorsOf("L") },
  { name: "rightHand", fingers: FINGERS.slice(4), sectors: sectorsOf("R") },
] as const;

interface Props {
  photos: Photo[];
  onOpen(photo: Photo): void;
  /** Absent when photos cannot be added. */
  onAdd?(finger: string, sector: string): void;
  onError(): void;
}

/** Both hands by finger and sector, then whole-nail photos and those without a known position. */
export function PhotoGrid({ photos, onOpen, onAdd, onError }: Props) {
  const thumbnail = (photo: Photo) => (
    <button key={photo.imageId} type="button" class="thumbnail" onClick={() => onOpen(photo)}>
      <img src={photo.url} alt={describePosition(photo, language.value)} decoding="async" onError={onError} />
    </button>
  );

  function cell(imageType: string, quadrant: string) {
    const here = photos.filter((photo) => photo.imageType === imageType && photo.quadrant === quadrant);
    if (here.length > 0) return here.map(thumbnail);
    if (!onAdd) return <span class="vacant" role="img" aria-label={t("noPhoto")} />;
    const label = t("addPhotoAt", { position: describePosition({ imageType, quadrant }, language.value) });
    return (
      <button
        type="button"
        class="vacant"
        aria-label={label}
        title={label}
        onClick={() => onAdd(imageType, quadrant)}
      >
        <Icon name="plus" />
      </button>
    );
  }

  const others = photos.filter((photo) => !hasStandardPosition(photo));
  return (
    <>
      <div class="hands">
        {HANDS.map(({ name, fingers, sectors }) => (
          <table key={name} class="hand">
            <caption>{t(name)}</caption>
            <thead>
              <tr>
                <td />
                {sectors.map((sector) => (
                  <th key={sector} scope="col">
                    {t("sector")} {sector}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {fingers.map((finger) => (
                <tr key={finger}>
                  <th scope="row" title={t(finger)}>
                    {finger}
                  </th>
                  {sectors.map((sector) => (
                    <td key={sector}>{cell(finger, sector)}</td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        ))}
      </div>
      {others.length > 0 && (
        <section class="others">
          <h2>{t("otherPhotos")}</h2>
          {others.map((photo) => (
            <figure key={photo.imageId}>
              {thumbnail(photo)}
              <figcaption>{describePosition(photo, language.value)}</figcaption>
            </figure>
          ))}
        </section>
      )}
    </>
  );
}
