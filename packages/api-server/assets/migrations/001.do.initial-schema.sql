-- Ids are text, so that a malformed id in a request is an unknown id rather than a type error.
CREATE DOMAIN id AS text DEFAULT gen_random_uuid()::text;

-- A local user has a password hash; a cloud user has the identity provider's subject.
CREATE TABLE users (
  id id PRIMARY KEY,
  subject text UNIQUE,
  password_hash text,
  email text NOT NULL DEFAULT '',
  name text NOT NULL DEFAULT '',
  disabled boolean NOT NULL DEFAULT false,
  CHECK ((subject IS NULL) <> (password_hash IS NULL))
);
CREATE UNIQUE INDEX ON users (lower(email)) WHERE password_hash IS NOT NULL;

-- The single key that signs local sessions.
CREATE TABLE session_key (
  singleton boolean PRIMARY KEY DEFAULT true CHECK (singleton),
  key bytea NOT NULL
);

CREATE TABLE revoked_sessions (
  id text PRIMARY KEY,
  expires_at timestamptz NOT NULL
);

-- A workspace with an owner is that user's private workspace; any other is an organisation.
CREATE TABLE workspaces (
  id id PRIMARY KEY,
  owner_id text UNIQUE REFERENCES users,
  name text NOT NULL DEFAULT '',
  description text NOT NULL DEFAULT '',
  config jsonb NOT NULL DEFAULT '{}',
  inputs_validation_config jsonb,
  last_patient_number integer NOT NULL DEFAULT 0,
  disabled boolean NOT NULL DEFAULT false
);

CREATE FUNCTION create_private_workspace() RETURNS trigger LANGUAGE plpgsql AS $$
BEGIN
  INSERT INTO workspaces (owner_id) VALUES (NEW.id);
  RETURN NEW;
END $$;
CREATE TRIGGER private_workspace AFTER INSERT ON users
  FOR EACH ROW EXECUTE FUNCTION create_private_workspace();

CREATE TABLE memberships (
  user_id text REFERENCES users,
  workspace_id text REFERENCES workspaces,
  roles text[] NOT NULL DEFAULT '{}',
  disabled boolean NOT NULL DEFAULT false,
  PRIMARY KEY (user_id, workspace_id)
);

CREATE TABLE patients (
  workspace_id text REFERENCES workspaces,
  id text,
  number integer NOT NULL,
  PRIMARY KEY (workspace_id, id)
);

CREATE TABLE projects (
  id id PRIMARY KEY,
  workspace_id text NOT NULL REFERENCES workspaces,
  name text NOT NULL,
  description text NOT NULL DEFAULT '',
  type text NOT NULL DEFAULT 'DIAGNOSIS_COLLECTION',
  UNIQUE (workspace_id, id)
);

CREATE TABLE project_members (
  project_id text REFERENCES projects,
  user_id text REFERENCES users,
  permissions text[] NOT NULL,
  PRIMARY KEY (project_id, user_id)
);

-- The composite foreign keys below keep a record from pointing into another workspace or project.
CREATE TABLE folders (
  id id PRIMARY KEY,
  project_id text NOT NULL REFERENCES projects,
  parent_folder_id text,
  name text NOT NULL,
  description text NOT NULL DEFAULT '',
  UNIQUE (project_id, id),
  FOREIGN KEY (project_id, parent_folder_id) REFERENCES folders (project_id, id)
);

CREATE TABLE submissions (
  id id PRIMARY KEY,
  workspace_id text NOT NULL REFERENCES workspaces,
  patient_id text,
  project_id text,
  folder_id text,
  name text NOT NULL,
  description text NOT NULL DEFAULT '',
  type text NOT NULL DEFAULT 'DIAGNOSIS',
  created_by text NOT NULL REFERENCES users,
  created_at timestamptz NOT NULL DEFAULT now(),
  FOREIGN KEY (workspace_id, patient_id) REFERENCES patients (workspace_id, id),
  FOREIGN KEY (workspace_id, project_id) REFERENCES projects (workspace_id, id),
  FOREIGN KEY (project_id, folder_id) REFERENCES folders (project_id, id),
  CHECK (folder_id IS NULL OR project_id IS NOT NULL)
);
CREATE INDEX ON submissions (workspace_id, created_at DESC);

CREATE TABLE images (
  id id PRIMARY KEY,
  submission_id text NOT NULL REFERENCES submissions,
  idempotency_key text NOT NULL,
  sha256 bytea NOT NULL,
  image_type text NOT NULL,
  quadrant text NOT NULL,
  file_name text NOT NULL,
  width integer NOT NULL,
  height integer NOT NULL,
  magnification double precision,
  width_millimeters double precision,
  source_name text,
  created_at timestamptz NOT NULL DEFAULT now(),
  UNIQUE (submission_id, idempotency_key)
);
