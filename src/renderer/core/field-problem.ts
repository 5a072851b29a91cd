/**
 * Whether the field's content is valid. If it is not, the problem is shown below the field, where the markup has an
 * element for it. The browser's own message would be in the browser's language.
 */
export function checkField(field: HTMLInputElement, problem: string): boolean {
  const { valid } = field.validity;
  field.ariaInvalid = String(!valid);
  field.nextElementSibling!.textContent = valid ? "" : problem;
  if (!valid) field.focus();
  return valid;
}
