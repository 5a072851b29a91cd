import type { ComponentChildren } from "preact";
import { useEffect, useRef } from "preact/hooks";
import type { Loaded } from "../hooks.ts";
import { HttpError } from "../http.ts";
import { type TextKey, t } from "../language.ts";

/** The icons are listed in icons.css. */
export const Icon = ({ name }: { name: string }) => <i class={`glyph ${name}`} aria-hidden="true" />;

/** A view's heading. It takes the focus that a navigation has left without an element. */
export function Heading({ children }: { children: ComponentChildren }) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    // In the background, the focus belongs to the desktop program.
    if (document.hasFocus() && document.activeElement === document.body) heading.current?.focus();
  }, []);
  return (
    <h1 ref={heading} tabIndex={-1}>
      {children}
    </h1>
  );
}

/** A centred message: icon, heading, text and action. */
export function Plate(props: { icon: string; title: string; text?: string; children?: ComponentChildren }) {
  return (
    <section class="plate">
      <Icon name={props.icon} />
      <h2>{props.title}</h2>
      {props.text && <p>{props.text}</p>}
      {props.children}
    </section>
  );
}

export const ListLink = () => (
  <a class="button" href="./">
    {t("backToList")}
  </a>
);

const ERROR_TEXTS: Record<string, TextKey> = {
  LOCAL_LOGIN_INVALID_CREDENTIALS: "errorCredentials",
  USER_DISABLED: "errorUserDisabled",
  0: "errorNetwork",
  403: "errorForbidden",
  404: "errorNotFound",
};

/** Why an API request failed; empty for other errors. */
function describeError(error: unknown): string {
  if (!(error instanceof HttpError)) return "";
  return t(ERROR_TEXTS[error.errorCode ?? ""] ?? ERROR_TEXTS[error.status] ?? "errorServer");
}

/** Shows nothing without an error. */
export function Alert(props: { error: unknown; text?: string; children?: ComponentChildren }) {
  if (!props.error) return null;
  return (
    <div class="alert" role="alert">
      <Icon name="warning" />
      <span>
        {props.text} {describeError(props.error)}
      </span>
      {props.children}
    </div>
  );
}

export const RetryButton = ({ onClick }: { onClick(): void }) => (
  <button type="button" class="button" onClick={onClick}>
    {t("retry")}
  </button>
);

/** Stands in for data that is loading or failed to load. */
export function Pending({ error, reload }: Loaded<unknown>) {
  if (!error)
    return (
      <p class="plate loading" role="status">
        {t("loading")}
      </p>
    );
  return (
    <div class="failure" role="alert">
      <Plate icon="warning" title={t("loadFailed")} text={describeError(error)}>
        <RetryButton onClick={reload} />
      </Plate>
    </div>
  );
}
